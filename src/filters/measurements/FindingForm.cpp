/*
 * Asks for a finding in a modal dialog and returns the chosen codes unchanged, each behind its
 * key. OK stays disabled until a mass or a microcalcification is chosen.
 */
#include "filters/measurements/FindingForm.h"

#include "filters/FiltersTexts.h"
#include "foundation/texts/Texts.h"

#include <QComboBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QPushButton>

std::optional<QStringList> AskFinding(QWidget* parent)
{
    QDialog dialog(parent);
    dialog.setWindowTitle(Text(text::ResultOfTheAnalysis));
    auto* layout = new QFormLayout(&dialog);
    // The codes are split at single blanks, and the first one is selected when the dialog opens.
    const auto addChoice = [&](text::Number caption, const char* codes) {
        auto* choice = new QComboBox(&dialog);
        choice->addItems(QString::fromLatin1(codes).split(u' '));
        layout->addRow(Text(caption), choice);
        return choice;
    };
    const QComboBox* const mass = addChoice(text::Mass, "NONE OS OIS ORI ORR DSP AG AF OTHER");
    const QComboBox* const micro = addChoice(text::Microcalcification, "NONE MG MS MT ML MB MP MM OTHER");
    const QComboBox* const malignity = addChoice(text::Malignancy, "R1 R2 R3 R4 R5");

    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel, &dialog);
    layout->addRow(buttons);
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
    QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
    // Index 0 is NONE in both lists, so NONE has to stay the first code there. A malignity alone
    // isn't enough for OK.
    const auto update = [=] {
        buttons->button(QDialogButtonBox::Ok)
            ->setEnabled(mass->currentIndex() > 0 || micro->currentIndex() > 0);
    };
    for (const QComboBox* type : {mass, micro})
        QObject::connect(type, &QComboBox::currentIndexChanged, &dialog, update);
    // The signals come only with a change, so the state at the start is set here: both lists stand
    // at NONE, and OK is disabled.
    update();
    if (dialog.exec() != QDialog::Accepted)
        return {};
    return QStringList{QStringLiteral("Mass=") + mass->currentText(),
        QStringLiteral("Micro=") + micro->currentText(),
        QStringLiteral("Malignity=") + malignity->currentText()};
}
