#pragma once

#include <QDialog>

// Lists the patients, studies and series that are loaded, for support.
class TContainerInfo : public QDialog
{
    Q_OBJECT
public:
    explicit TContainerInfo(QWidget* parent);
};
