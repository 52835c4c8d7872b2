/*
 * Builds a settings page from editors, each with a widget and functions that show and store its
 * value. ShowValues brings the configuration into the fields and StoreTyped brings the fields back
 * into it, all within an edit that Open begins and Close cancels. Save writes the configuration
 * and then has the one in force load anew. Typed and ShowValues emit Changed, so that listeners
 * learn of new contents.
 */
#include "frame/pages/ConfigPage.h"

#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"

#include <QCheckBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QTabWidget>
#include <QTableView>

namespace {

constexpr int kSpacing = 8;
constexpr int kMargin = 16;

QGridLayout* MakeGrid()
{
    auto* grid = new QGridLayout;
    grid->setHorizontalSpacing(kMargin);
    grid->setVerticalSpacing(kSpacing);
    grid->setColumnStretch(1, 1);
    return grid;
}

}

TConfigPage::TConfigPage(TConfigBase& edited, TConfigBase* inForce)
    : m_config(edited)
    , m_inForce(inForce)
    , m_layout(MakeGrid())
{
    m_layout->setContentsMargins(0, 0, 0, 0);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(kMargin, kSpacing, kMargin, kSpacing);
    layout->addLayout(m_layout);
    layout->addStretch();
    m_changes = m_config.Attach(this);
}

void TConfigPage::AddHeading(text::Number text)
{
    const int row = m_layout->rowCount();
    // The empty row above the heading makes the gap: with five rows so far, row 5 gets a height of
    // 16 pixels and the heading goes into row 6.
    if (!m_editors.empty())
        m_layout->setRowMinimumHeight(row, kMargin);
    auto* label = new QLabel(Text(text));
    QFont font = label->font();
    font.setBold(true);
    label->setFont(font);
    m_layout->addWidget(label, row + 1, 0, 1, 2);
}

void TConfigPage::AddField(text::Number label, const Editor& editor)
{
    const int row = m_layout->rowCount();
    auto* text = new QLabel(Text(label));
    // With a label 17 pixels high, an editor of 52 pixels is tall and gets its label at the top;
    // at 51 the label is still centred.
    const bool isTall = editor.widget->sizeHint().height() > 3 * text->sizeHint().height();
    text->setBuddy(editor.widget);
    m_layout->addWidget(text, row, 0, isTall ? Qt::AlignTop : Qt::AlignVCenter);
    const bool isText = qobject_cast<QLabel*>(editor.widget); // may need the whole width
    m_layout->addWidget(
        editor.widget, row, 1, isText ? Qt::Alignment() : Qt::Alignment(Qt::AlignLeft | Qt::AlignVCenter));
    Add(editor);
}

void TConfigPage::AddWide(const Editor& editor)
{
    m_layout->addWidget(editor.widget, m_layout->rowCount(), 0, 1, 2);
    Add(editor);
}

QTabWidget* TConfigPage::AddTabs(const std::vector<std::pair<text::Number, std::function<void()>>>& tabs)
{
    auto* widget = new QTabWidget;
    // While addFields runs, m_layout is the grid of the tab, so the fields it adds land there.
    // Afterwards the outer grid is put back and takes the tabs.
    QGridLayout* const outer = m_layout;
    for (const auto& [title, addFields] : tabs) {
        auto* tab = new QWidget;
        m_layout = MakeGrid();
        m_layout->setContentsMargins(kMargin, kMargin, kMargin, kMargin);
        tab->setLayout(m_layout);
        addFields();
        widget->addTab(tab, Text(title));
    }
    m_layout = outer;
    m_layout->addWidget(widget, m_layout->rowCount(), 0, 1, 2);
    return widget;
}

void TConfigPage::Add(const Editor& editor)
{
    m_editors.push_back(editor);
    WatchTyping(*editor.widget);
    // An editor may be made of several widgets. Children that it gets after this call aren't
    // watched.
    for (QWidget* child : editor.widget->findChildren<QWidget*>())
        WatchTyping(*child);
}

// The buttons know of a change before its field is left.
void TConfigPage::WatchTyping(QWidget& widget)
{
    if (auto* line = qobject_cast<QLineEdit*>(&widget))
        connect(line, &QLineEdit::textEdited, this, &TConfigPage::Typed);
    else if (auto* lines = qobject_cast<QPlainTextEdit*>(&widget))
        connect(lines, &QPlainTextEdit::textChanged, this, &TConfigPage::Typed);
    else if (auto* table = qobject_cast<QTableView*>(&widget))
        table->viewport()->installEventFilter(this);
}

void TConfigPage::Typed()
{
    // Only the first change after StoreTyped is announced. What ShowValues puts into the fields
    // must not count as typing, and plain text fields report that, too.
    if (!m_isShowing && !std::exchange(m_hasTyped, true))
        Q_EMIT Changed();
}

bool TConfigPage::eventFilter(QObject* watched, QEvent* event)
{
    if (event->type() == QEvent::ChildPolished) // a cell of a table has got its field
        Typed();
    return QWidget::eventFilter(watched, event);
}

void TConfigPage::Open()
{
    if (const QString error = m_config.Load(); !error.isEmpty())
        LogWarning(QStringLiteral("Configuration"), error);
    m_config.BeginEdit();
    ShowValues();
}

void TConfigPage::Close()
{
    m_config.CancelEdit();
}

bool TConfigPage::MayClose()
{
    // The fields are stored first, so that the question rests on what they hold now. A save that
    // fails keeps the page open.
    StoreTyped();
    if (!HasChanges())
        return true;
    switch (AskYesNoCancel(Text(text::SaveChanges), Answer::Yes)) {
    case Answer::Yes:
        return Save();
    case Answer::No:
        Cancel();
        return true;
    default:
        return false;
    }
}

bool TConfigPage::Save()
{
    StoreTyped();
    // Comes before saving, so that the file gets the corrected values.
    const QString corrected = m_config.Correct();
    QString error = m_config.Save();
    // The edit ends only after a successful save, and a new one begins at once because the page
    // stays in use. When saving fails, the edit goes on and the configuration in force isn't
    // loaded.
    if (error.isEmpty()) {
        m_config.EndEdit();
        m_config.BeginEdit();
        if (m_inForce)
            error = m_inForce->Load();
    }
    if (!error.isEmpty())
        ShowMessage(error, MessageKind::Error);
    ShowValues();
    if (!corrected.isEmpty())
        ShowMessage(corrected, MessageKind::Warning);
    return error.isEmpty();
}

void TConfigPage::Cancel()
{
    StoreTyped();
    m_config.CancelEdit();
    m_config.BeginEdit();
    ShowValues();
}

void TConfigPage::SetDefaults()
{
    StoreTyped();
    if (HasChanges() && !AskYesNo(Text(text::ReplaceByDefaults)))
        return;
    m_config.SetDefaults();
    ShowValues();
}

void TConfigPage::ConfigurationChanged(TConfigBase&, const QString&)
{
    ShowValues();
}

void TConfigPage::ShowValues()
{
    // A nested call, as when a show function sets off ConfigurationChanged, returns here and
    // leaves the flag to the outer call.
    if (std::exchange(m_isShowing, true))
        return;
    for (const Editor& editor : m_editors)
        if (editor.show)
            editor.show();
    m_isShowing = false;
    Q_EMIT Changed();
}

void TConfigPage::StoreTyped()
{
    for (const Editor& editor : m_editors)
        if (editor.store)
            Guarded(editor.store);
    m_hasTyped = false;
}
