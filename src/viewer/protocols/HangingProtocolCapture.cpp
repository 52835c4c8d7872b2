/*
 * Builds a small dialog with a name field above a read-only summary of the conditions of the
 * protocol and the layout. The layout is held by reference and gets its new name only in Execute,
 * after the user has accepted; it must therefore outlive the dialog.
 */
#include "viewer/protocols/HangingProtocolCapture.h"

#include "foundation/texts/Texts.h"
#include "viewer/ViewerTexts.h"
#include "viewer/protocols/ProtocolTexts.h"

#include <QDialogButtonBox>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QVBoxLayout>

THangingProtocolCapture::THangingProtocolCapture(
    const THangingProtocol& protocol, THangingProtocolLayout& layout, QWidget* parent)
    : QDialog(parent)
    , m_layout(layout)
    , m_name(new QLineEdit(this))
{
    constexpr QSize kSize(440, 380);
    constexpr int kLongest = 64;
    setWindowTitle(Text(text::NewLayout));
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(16, 16, 16, 16);
    auto* caption = new QLabel(Text(text::NameOfNewLayout), this);
    caption->setBuddy(m_name);
    column->addWidget(caption);
    column->addWidget(m_name);
    auto* info = new QPlainTextEdit(this);
    info->setReadOnly(true);
    column->addWidget(info);
    auto* buttons = new QDialogButtonBox(this);
    buttons->addButton(Text(text::Save), QDialogButtonBox::AcceptRole);
    buttons->addButton(Text(text::Cancel), QDialogButtonBox::RejectRole);
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    column->addWidget(buttons);
    resize(kSize);

    info->setPlainText(Text(text::LayoutConditions) + u'\n' + GetProtocolHint(protocol)
        + QStringLiteral("\n\n") + GetLayoutHint(layout));
    // Set before the text, so a longer suggested name is cut to 64 characters too.
    m_name->setMaxLength(kLongest);
    m_name->setText(layout.name);
    // Typing replaces the suggestion at once.
    m_name->selectAll();
}

bool THangingProtocolCapture::Execute()
{
    if (exec() != Accepted)
        return false;
    // A name left blank isn't taken over: the layout keeps the one it came with, and the capture
    // still counts as accepted.
    if (const QString name = m_name->text().trimmed(); !name.isEmpty())
        m_layout.name = name;
    return true;
}
