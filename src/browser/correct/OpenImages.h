// Images that are on display while their stored files are corrected.
#pragma once

#include "browser/correct/ShownSeries.h"
#include "database/connection/SqlFilter.h"
#include "interfaces/DataBase.h"

#include <QHash>
#include <QSet>

#include <memory>
#include <vector>

class IViewerWindow;
class TInstance;
class TSeries;

// Whether images of the study are loaded.
bool HasOpenImages(const TImageKeys& study);

class TOpenImages
{
public:
    // Notes which of the stored images that the filter finds are open, and images of their studies that
    // aren't stored yet.
    explicit TOpenImages(const TSqlFilter& stored);

    bool IsEmpty() const { return m_images.empty(); }

    // False when the user would rather keep what isn't stored yet.
    bool MayGo(QWidget* parent) const;
    // Closes the images, since their files will name another patient. What the user did to them is kept.
    // Images that are still being loaded don't come any more.
    void Close();
    // Those that were closed, or that the user has just stored, are loaded anew from the database, each into
    // the window that showed it, where they stand as before. Others come to the given one.
    void Reopen(IViewerWindow& window) const;

private:
    void Close(const std::shared_ptr<TSeries>& series);
    void StoreFromDiscs() const;

    TSqlFilter m_stored;
    std::vector<std::shared_ptr<TInstance>> m_images;
    std::vector<std::shared_ptr<TInstance>> m_unsaved;
    QHash<int, QString> m_series;               // UIDs of the stored series, by their database keys
    QSet<int> m_patients;                       // keys of the patients to whom the images belong
    int m_newest = -1;                          // the newest row among the stored images
    QSet<QString> m_storedNow;                  // UIDs of studies of which the user has stored images since
    QStringList m_closed;                       // UIDs of the closed images
    QHash<QString, QPointer<QWidget>> m_places; // the windows that showed them
    QSet<QString> m_closedSeries;               // UIDs of series that were still being loaded
    std::function<bool(const TImageRecord&)> m_isLate; // for images that would have come by themselves
    TShownSeries m_shown;
};
