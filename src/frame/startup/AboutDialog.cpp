/*
 * Builds the whole About dialog in its constructor: the product name with its version, the build,
 * a fixed line of text and an OK button. The labels and the button box have the dialog as their
 * parent, which deletes them with it.
 */
#include "frame/startup/AboutDialog.h"

#include "foundation/texts/Texts.h"
#include "frame/startup/Edition.h"
#include "platform/Version.h"

#include <QDialogButtonBox>
#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>

TAboutDialog::TAboutDialog(QWidget* parent)
    : QDialog(parent)
{
    const QString product = Edition().productName + ' ' + QLatin1String(kProgramVersion);
    setWindowTitle(QStringLiteral("About ") + product);

    auto* name = new QLabel(product, this);
    QFont font = name->font();
    font.setPointSizeF(font.pointSizeF() * 1.5);
    name->setFont(font);
    auto* build = new QLabel(QStringLiteral("Build ") + QLatin1String(kProgramBuild), this);
    auto* hint = new QLabel(QStringLiteral("Patient CD Version"), this);
    auto* buttons = new QDialogButtonBox(this);
    // The accept role makes the box emit accepted() on a click, and the connection below closes
    // the dialog with that signal.
    buttons->addButton(Text(text::OK), QDialogButtonBox::AcceptRole);
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(24, 20, 24, 16);
    for (QWidget* widget : std::initializer_list<QWidget*>{name, build, hint})
        layout->addWidget(widget);
    layout->addSpacing(16);
    layout->addWidget(buttons);
}
