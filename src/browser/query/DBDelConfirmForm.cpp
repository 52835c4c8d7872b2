#include "browser/query/DBDelConfirmForm.h"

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
    const QString word = GUIConfig()
                             .ReadStringValue(QStringLiteral("GUIPreferences"),
                                 QStringLiteral("DeleteConfirmationWord"), usual)
                             .trimmed()
                             .toLower();

    QDialog dialog(QApplication::activeWindow());
    dialog.setWindowTitle(Translated(QStringLiteral("#51046")));
    auto* heading = new QLabel(whose, &dialog);
    heading->setTextFormat(Qt::PlainText);
    heading->setWordWrap(true);
    QFont bold = heading->font();
    bold.setBold(true);
    heading->setFont(bold);
    // A word of their own is known to those who may delete.
    auto* text =
        new QLabel(Translated(word == usual ? QStringLiteral("#51047") : QStringLiteral("#51048")), &dialog);
    auto* field = new QLineEdit(&dialog);
    field->setEchoMode(QLineEdit::Password);
    auto* buttons = new QDialogButtonBox(&dialog);
    QPushButton* remove =
        buttons->addButton(Translated(QStringLiteral("#11130")), QDialogButtonBox::AcceptRole);
    buttons->addButton(Translated(QStringLiteral("#2")), QDialogButtonBox::RejectRole);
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
    return dialog.exec() == QDialog::Accepted;
}
