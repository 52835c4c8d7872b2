#include "browser/query/SearchPage.h"

#include "browser/query/SearchFields.h"

#include <QApplication>
#include <QCheckBox>
#include <QKeyEvent>
#include <QSignalBlocker>

TSearchPage::TSearchPage(IViewerWindow& window, const Kind& kind, TSearchFields& fields)
    : TStudyPage(window, kind)
    , m_fields(fields)
{
    connect(&GetClosesLoaded(), &QCheckBox::toggled, this, [](bool closes) {
        PatientListConfig().ClearBeforeLoad = closes;
        PatientListConfig().SaveToDefaultFile();
    });
    connect(&GetList().GetRows(), &TStudyRows::QueryEnded, this, [this] {
        // Nothing to choose from: the user goes on typing where he was.
        if (GetList().GetRows().GetTopRowCount() == 0 && GetList().isAncestorOf(QApplication::focusWidget()))
            m_fields.FocusLast();
    });
    GetList().focusProxy()->installEventFilter(this);
}

// What is typed or pasted while the rows have the keyboard is searched, too. The toolkit would choose a
// patient whose name begins alike, and the next Enter would open him.
bool TSearchPage::eventFilter(QObject* watched, QEvent* event)
{
    const auto isText = [](const QKeyEvent& key) {
        const bool isCommand = key.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier);
        const QChar first = key.text().isEmpty() ? QChar() : key.text().front();
        return key.matches(QKeySequence::Paste)
            || (!isCommand && first.isPrint() && first != u' '); // which selects a row
    };
    if (!m_fields.isEnabled() || event->type() != QEvent::KeyPress
        || !isText(static_cast<const QKeyEvent&>(*event)))
        return TStudyPage::eventFilter(watched, event);
    m_fields.FocusLast();
    QApplication::sendEvent(m_fields.focusWidget(), event);
    return true;
}

void TSearchPage::Search()
{
    Q_EMIT StatusChanged({});
    const std::optional<TFindSearchOptions> options = m_fields.Read();
    if (!options || !Prepare())
        return;
    m_searched = options;
    FocusList(); // the next Enter opens what was found
    GetList().Query(MakeConditions(*options, *GetTarget()));
}

bool TSearchPage::IsOutdated()
{
    const std::optional<TFindSearchOptions> options = m_searched ? m_fields.Read() : std::nullopt;
    return options && MakeConditions(*options, *GetTarget()) != MakeConditions(*m_searched, *GetTarget());
}

// A disc has a box of its own; all others show one setting.
void TSearchPage::ApplySettings()
{
    TStudyPage::ApplySettings();
    const QSignalBlocker blocker(GetClosesLoaded());
    GetClosesLoaded().setChecked(PatientListConfig().ClearBeforeLoad);
}
