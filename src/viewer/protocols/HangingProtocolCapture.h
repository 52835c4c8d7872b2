#pragma once

#include "viewer/protocols/HangingProtocol.h"

#include <QDialog>

class QLineEdit;

// Shows what was captured, and asks how it is to be called.
class THangingProtocolCapture : public QDialog
{
    Q_OBJECT
public:
    THangingProtocolCapture(
        const THangingProtocol& protocol, THangingProtocolLayout& layout, QWidget* parent);

    // False when the user doesn't want it.
    bool Execute();

private:
    THangingProtocolLayout& m_layout;
    QLineEdit* m_name;
};
