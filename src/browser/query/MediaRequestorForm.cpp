/*
 * Shows a modal window that waits for a medium. The timer and the OK button both call Look, which
 * runs the caller's test in a thread and takes the answer back to the main thread, where the
 * window accepts itself once the medium is found. RequestMedium returns true then, and false when
 * the user cancels.
 */
#include "browser/query/MediaRequestorForm.h"

#include "browser/BrowserTexts.h"
#include "foundation/texts/Texts.h"
#include "frame/link/MediaWriter.h"
#include "platform/MainThread.h"

#include <QApplication>
#include <QDialogButtonBox>
#include <QLabel>
#include <QPointer>
#include <QPushButton>
#include <QVBoxLayout>

namespace {

constexpr std::chrono::seconds kInterval(1);

}

TMediaRequestorForm::TMediaRequestorForm(const QString& label, std::function<bool()> isThere, QWidget* parent)
    : QDialog(parent)
    , m_isThere(std::move(isThere))
{
    setWindowTitle(Text(text::InsertTheMedium));
    auto* medium = new QLabel(label, this);
    // A label that looks like markup is shown as it is written.
    medium->setTextFormat(Qt::PlainText);
    QFont large = medium->font();
    large.setPointSizeF(large.pointSizeF() * 1.5);
    large.setBold(true);
    medium->setFont(large);
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel, this);
    buttons->button(QDialogButtonBox::Ok)->setText(Text(text::OK));
    buttons->button(QDialogButtonBox::Cancel)->setText(Text(text::CancelQuestion));
    // OK doesn't close the window: it looks at once, without waiting for the next tick of the
    // timer.
    connect(buttons, &QDialogButtonBox::accepted, this, &TMediaRequestorForm::Look);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(16, 16, 16, 16);
    layout->setSpacing(12);
    layout->addWidget(new QLabel(Text(text::PleaseInsertThisMedium), this));
    layout->addWidget(medium);
    if (const QString image = TMediaWriterExe::FindImage(label); !image.isEmpty()) {
        auto* hint = new QLabel(Text(text::MediumIsImage) + u'\n' + image, this);
        hint->setTextFormat(Qt::PlainText);
        hint->setTextInteractionFlags(Qt::TextSelectableByMouse);
        hint->setWordWrap(true);
        layout->addWidget(hint);
    }
    layout->addWidget(buttons);
    setMinimumWidth(360);
    m_again.callOnTimeout(this, &TMediaRequestorForm::Look);
    m_again.start(kInterval);
}

void TMediaRequestorForm::Look()
{
    // Timer and button may call again while a slow drive is still being read. Such calls do
    // nothing, so one window has at most one test running.
    if (std::exchange(m_isLooking, true))
        return;
    m_threads.Start(QStringLiteral("medium"), [isThere = m_isThere, self = QPointer(this)](std::stop_token) {
        bool isFound = false;
        try {
            isFound = isThere();
        } catch (const std::exception&) {
            // The drive can't be read yet.
        }
        RunInMainThread([self, isFound] {
            // This is checked in the main thread, where the window lives, so that it can't be
            // deleted between the check and its use.
            if (!self)
                return;
            self->m_isLooking = false;
            if (isFound)
                self->accept();
        });
    });
}

bool RequestMedium(const QString& label, const std::function<bool()>& isThere)
{
    bool isInserted = false;
    // The window has to run in the main thread. Its result is written by reference, so it must
    // have closed before this function returns.
    Synchronize([&] {
        isInserted =
            TMediaRequestorForm(label, isThere, QApplication::activeWindow()).exec() == QDialog::Accepted;
    });
    return isInserted;
}
