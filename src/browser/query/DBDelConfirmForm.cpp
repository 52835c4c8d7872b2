/*
 * Asks for a typed word before images are deleted, in a modal dialog that lives only as long as
 * the call. The word is read from the configuration anew each time, and the button that accepts is
 * enabled just while the typed text equals it.
 */
#include "browser/query/DBDelConfirmForm.h"

#include "browser/BrowserTexts.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/GUIGeneralConfig.h"

#include <QApplication>
#include <QDialog>
#include <QDialogButtonBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QVBoxLayout>

bool ConfirmDeletion(const QString& whose)
{
    const QString usual = QStringLiteral("delete");
    // Spaces around the configured word and its case don't count. The typed text is lowered too
    // but not trimmed: for " Remove ", "REMOVE" fits and "remove " with a space doesn't.
    const QString word = GUIConfig()
                             .ReadStringValue(QStringLiteral("GUIPreferences"),
                                 QStringLiteral("DeleteConfirmationWord"), usual)
                             .trimmed()
                             .toLower();

    QDialog dialog(QApplication::activeWindow());
    dialog.setWindowTitle(Text(text::DeleteFromDatabase));
    auto* heading = new QLabel(whose, &dialog);
    // A name that contains angle brackets is shown as it is and not read as markup.
    heading->setTextFormat(Qt::PlainText);
    heading->setWordWrap(true);
    QFont bold = heading->font();
    bold.setBold(true);
    heading->setFont(bold);
    // The usual word is shown. A word from the settings isn't: only those who may delete know it.
    auto* text =
        new QLabel(Text(word == usual ? text::TypeDeleteToConfirm : text::TypeWordToConfirm), &dialog);
    auto* field = new QLineEdit(&dialog);
    field->setEchoMode(QLineEdit::Password);
    auto* buttons = new QDialogButtonBox(&dialog);
    QPushButton* remove = buttons->addButton(Text(text::DeleteStudies), QDialogButtonBox::AcceptRole);
    buttons->addButton(Text(text::CancelQuestion), QDialogButtonBox::RejectRole);
    // Nothing has been typed yet, and textChanged comes only with a change. As the default button
    // it answers Enter, but only once it is enabled.
    remove->setEnabled(false);
    remove->setDefault(true);
    QObject::connect(field, &QLineEdit::textChanged, remove,
        [=](const QString& typed) { remove->setEnabled(typed.toLower() == word); });
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
    QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);

    auto* layout = new QVBoxLayout(&dialog);
    layout->setContentsMargins(16, 16, 16, 16);
    layout->setSpacing(12);
    layout->addWidget(heading);
    layout->addWidget(text);
    layout->addWidget(field);
    layout->addWidget(buttons);
    dialog.setMinimumWidth(360);
    // Cancel, Escape and closing the window all give false. The widgets are children of the dialog
    // and go with it.
    return dialog.exec() == QDialog::Accepted;
}
