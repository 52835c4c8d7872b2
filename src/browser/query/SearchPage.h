// Studies that are searched by the fields of the patient list.
#pragma once

#include "browser/query/StudyPage.h"

class TSearchFields;

class TSearchPage : public TStudyPage
{
    Q_OBJECT
public:
    void Search() override;
    void ApplySettings() override;

protected:
    // All such pages share the fields, which outlive them.
    TSearchPage(IViewerWindow& window, const Kind& kind, TSearchFields& fields);

    // Before each search. False when there is nothing to search.
    virtual bool Prepare() { return true; }

    void ForgetSearch() { m_searched.reset(); }
    // By which the rows were found; null before the first search.
    TFindSearchOptions* GetSearched() { return m_searched ? &*m_searched : nullptr; }
    // The fields say something else than when the rows were found. Another day may have begun, too.
    bool IsOutdated();

    TSearchFields& GetFields() const { return m_fields; }

    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    TSearchFields& m_fields;
    std::optional<TFindSearchOptions> m_searched;
};
