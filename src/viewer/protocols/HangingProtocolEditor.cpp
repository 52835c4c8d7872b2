/*
 * Lets the user change the name and the study criteria of a protocol. The constructor fills the
 * choices from the given studies; Edit then loads the fields from the protocol, runs the dialog
 * and writes them back only when it was accepted.
 */
#include "viewer/protocols/HangingProtocolEditor.h"

#include "foundation/texts/Texts.h"
#include "viewer/ViewerTexts.h"

#include <QComboBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLineEdit>
#include <QPushButton>

THangingProtocolEditor::THangingProtocolEditor(const HangableStudies& studies, QWidget* parent)
    : QDialog(parent)
    , m_name(new QLineEdit(this))
    , m_modality(new QComboBox(this))
    , m_studyDescription(new QComboBox(this))
{
    constexpr int kWidth = 420;
    constexpr int kLongest = 64;
    setWindowTitle(Text(text::EditTheProtocol));
    auto* form = new QFormLayout(this);
    form->setContentsMargins(16, 16, 16, 16);
    form->addRow(Text(text::NameLabel), m_name);
    form->addRow(Text(text::ModalityLabel), m_modality);
    form->addRow(Text(text::StudyDescriptionLabel), m_studyDescription);
    auto* buttons = new QDialogButtonBox(this);
    // The button has the accepting role, so closing with it keeps the input. Escape rejects the
    // dialog and drops it.
    connect(buttons->addButton(Text(text::Close), QDialogButtonBox::AcceptRole), &QPushButton::clicked, this,
        &QDialog::accept);
    form->addRow(buttons);
    setMinimumWidth(kWidth);

    for (QComboBox* choice : {m_modality, m_studyDescription}) {
        // Has to come first: a combo box has no line edit until it is editable.
        choice->setEditable(true);
        choice->lineEdit()->setMaxLength(kLongest);
    }
    const auto offer = [](QComboBox* choice, const QString& text) {
        // Each text is offered once, so three CT series give one "CT". Texts that differ in case
        // count as different.
        if (!text.isEmpty() && choice->findText(text, Qt::MatchExactly | Qt::MatchCaseSensitive) < 0)
            choice->addItem(text);
    };
    for (const HangableStudy& study : studies) {
        offer(m_studyDescription, study.description);
        for (const HangableSeries& series : study.series)
            offer(m_modality, series.modality);
    }
}

bool THangingProtocolEditor::Edit(THangingProtocol& protocol)
{
    m_name->setText(protocol.name);
    // The boxes are editable, so this also shows a text that isn't among the choices, such as
    // "CT/PT" when only single modalities are loaded.
    m_modality->setCurrentText(protocol.modality);
    m_studyDescription->setCurrentText(protocol.studyDescription);
    if (exec() != Accepted)
        return false;
    protocol.name = m_name->text().trimmed();
    protocol.modality = m_modality->currentText().trimmed();
    protocol.studyDescription = m_studyDescription->currentText().trimmed();
    return true;
}
