/*
 * Builds the log window: a channel selector, buttons to clear and copy, a switch for the log
 * files, and a TDBGWindow over the shared channels. The selector's choice goes to the view, and
 * the view's ChannelsChanged has the selector filled again. The form holds no lines itself; the
 * buttons act on the channel that the view shows.
 */
#include "foundation/log/LogForm.h"

#include "foundation/log/LogAdapter.h"
#include "foundation/texts/Texts.h"

#include <QCheckBox>
#include <QComboBox>
#include <QHBoxLayout>
#include <QPushButton>

TLogForm::TLogForm(std::shared_ptr<TLogChannels> channels, QWidget* parent)
    : QDialog(parent, Qt::Window)
    , m_observerSelect(new QComboBox)
    , m_view(new TDBGWindow(nullptr, std::move(channels)))
{
    setWindowTitle(Text(text::Log));
    resize(900, 560);
    m_observerSelect->setMinimumWidth(220);
    m_observerSelect->setToolTip(Text(text::LogLevelHint));
    auto* clear = new QPushButton(Text(text::Delete));
    clear->setToolTip(Text(text::ClearChannel));
    auto* copy = new QPushButton(Text(text::Copy));
    copy->setToolTip(Text(text::CopyChannel));
    for (QPushButton* button : {clear, copy})
        button->setAutoDefault(false); // Enter must not delete anything
    auto* writeFiles = new QCheckBox(Text(text::WriteLogFiles));

    auto* controls = new QHBoxLayout;
    controls->addWidget(m_observerSelect);
    controls->addWidget(clear);
    controls->addWidget(copy);
    controls->addStretch();
    controls->addWidget(writeFiles);
    auto* layout = new QVBoxLayout(this);
    layout->addLayout(controls);
    // The view was made without a parent; the layout gives it to the dialog, which then deletes
    // it.
    layout->addWidget(m_view);

    // textActivated comes only from a choice of the user, so refilling the list in FillSelector
    // doesn't change the channel.
    connect(m_observerSelect, &QComboBox::textActivated, m_view, &TDBGWindow::SetObservedItem);
    connect(m_view, &TDBGWindow::ChannelsChanged, this, &TLogForm::FillSelector);
    connect(
        clear, &QPushButton::clicked, this, [this] { m_view->Channels().Clear(m_view->GetObservedItem()); });
    connect(copy, &QPushButton::clicked, m_view, &TDBGWindow::CopyToClipboard);
    connect(writeFiles, &QCheckBox::toggled, this, [this](bool on) {
        LogOptions options = m_view->Channels().GetOptions();
        options.writeFile = on;
        m_view->Channels().SetOptions(options);
    });
}

void TLogForm::ShowErrors()
{
    // SetObservedItem would create a missing channel, so while no warning or error has been logged
    // the view keeps what it shows.
    if (m_view->Channels().Find(kErrorChannel))
        m_view->SetObservedItem(kErrorChannel);
    FillSelector();
    // Qt ignores a change of modality while the window is visible, so it is set only before
    // showing.
    if (!isVisible())
        setWindowModality(Qt::ApplicationModal);
    show();
    raise();
    activateWindow();
}

// ShowErrors makes the window modal. The next time it may be opened in another way.
void TLogForm::hideEvent(QHideEvent* event)
{
    QDialog::hideEvent(event);
    setWindowModality(Qt::NonModal);
}

void TLogForm::FillSelector()
{
    const QString shown = m_view->GetObservedItem();
    m_observerSelect->clear();
    m_observerSelect->addItems(m_view->Channels().Names());
    m_observerSelect->setCurrentText(shown);
}
