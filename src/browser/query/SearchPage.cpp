#include "browser/query/SearchPage.h"

#include "browser/query/SearchFields.h"

#include <QApplication>
#include <QCheckBox>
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
