// The studies of the image database.
#pragma once

#include "browser/query/SearchPage.h"
#include "database/store/StoreChanges.h"
#include "foundation/services/Throttle.h"

#include <QTimer>

class TListCommands;

class TDatabasePage : public TSearchPage, private IStoreListener
{
    Q_OBJECT
public:
    TDatabasePage(IViewerWindow& window, TSearchFields& fields);

    std::optional<SearchTarget> GetTarget() const override { return SearchTarget::Database; }
    void Open() override;
    void Search() override;
    void Update() override;

    // Lists those of the database that is on display now: another one may have the same studies, with other
    // images.
    void OpenDatabase();
    // Even when the fields haven't changed, the next update searches.
    using TSearchPage::ForgetSearch;

private:
    void AddSeriesCommands();
    void FollowCommands();
    void ImagesChanged() override { m_refresh.Request(); }
    void Refresh();
    void ShowOutcome();

    TListCommands* m_commands;
    QComboBox* m_databases;
    QTimer m_others; // looks for changes of other workstations, which don't tell of them
    TThrottle m_refresh;
    QString m_outcome; // of the last search
    Subscription m_subscription;
};
