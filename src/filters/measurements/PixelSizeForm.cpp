/*
 * Shows a modal dialog with the measured length filled in and returns what the user makes of it.
 * One check of the entry serves both the OK button and the result.
 */
#include "filters/measurements/PixelSizeForm.h"

#include "filters/FiltersTexts.h"
#include "foundation/texts/Texts.h"
#include "platform/ValueText.h"

#include <QDialog>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QLocale>

std::optional<double> AskTrueLength(QWidget* parent, double measured)
{
    QDialog dialog(parent);
    dialog.setWindowTitle(Text(text::CalibratePixels));
    QLocale locale;
    locale.setNumberOptions(QLocale::OmitGroupSeparator);
    // Rounded to four decimals, so 12.34567 is offered as 12.3457, written with the decimal mark
    // of the user's locale.
    auto* length = new QLineEdit(locale.toString(std::round(measured * 1e4) / 1e4, 'g', 12), &dialog);
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel, &dialog);
    // Empty for text that isn't a number and for numbers below 0; 0 itself passes.
    const auto value = [length] {
        const auto entered = FloatFromText(length->text());
        return entered && *entered >= 0 ? entered : std::nullopt;
    };

    auto* field = new QHBoxLayout;
    field->addWidget(length);
    field->addWidget(new QLabel(QStringLiteral("mm"), &dialog));
    auto* layout = new QFormLayout(&dialog);
    layout->addRow(Text(text::TrueLength), field);
    layout->addRow(buttons);
    QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
    // OK closes the dialog only if the entry passes. Otherwise it stays open with the text
    // selected, ready to be overwritten.
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, [&] {
        if (value())
            return dialog.accept();
        length->setFocus();
        length->selectAll();
    });
    length->selectAll();
    return dialog.exec() == QDialog::Accepted ? value() : std::nullopt;
}
