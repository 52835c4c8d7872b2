#pragma once

#include <QDialog>

// Names the product with its version and build.
class TAboutDialog : public QDialog
{
    Q_OBJECT
public:
    explicit TAboutDialog(QWidget* parent = nullptr);
};
