#pragma once

#include "viewer/protocols/HangableStudies.h"
#include "viewer/protocols/HangingProtocol.h"

#include <QDialog>

class QComboBox;
class QLineEdit;

// The name of a protocol, and for which studies it is.
class THangingProtocolEditor : public QDialog
{
    Q_OBJECT
public:
    // Offers what is loaded.
    THangingProtocolEditor(const HangableStudies& studies, QWidget* parent);

    // False, and the protocol is as it was, when the user cancels.
    bool Edit(THangingProtocol& protocol);

private:
    QLineEdit* m_name;
    QComboBox* m_modality;
    QComboBox* m_studyDescription;
};
