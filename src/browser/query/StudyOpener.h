// Brings retrieved studies into a viewer window, beside what is loaded or in its place.
#pragma once

#include "browser/sources/ViewerRequest.h"
#include "data/container/StudyLoader.h"

#include <QPointer>
#include <QWidget>

class IViewerWindow;
class QCheckBox;

// Main thread, but for the function that sources get.
class TStudyOpener : public QObject
{
    Q_OBJECT
public:
    // Asks above the list when unsaved images would go.
    TStudyOpener(IViewerWindow& window, QWidget* list);

    // For the retrieves of a page, with the check box that closes what is loaded. That goes when the first
    // image is there: a node may have none.
    PrepareRequest PreparerFor(const QCheckBox* closesLoaded);

    // Studies of the image database are gathered, row by row, and opened together.
    void Gather(const TStudyTree& tree);
    // False when nothing was gathered, or the user would rather keep what is loaded.
    bool OpenGathered(bool closesLoaded);

private:
    struct Closing;
    struct Retrieve
    {
        std::stop_token token; // names it
        std::shared_ptr<Closing> closing;
    };
    void Prepare(
        const std::shared_ptr<TLoadAction>& request, const std::stop_token& retrieve, bool closesLoaded);

    IViewerWindow& m_window;
    QWidget* m_list;
    TStudyTree m_gathered;
    std::vector<Retrieve> m_retrieves; // several may run at once
    int m_count = 0;                   // of those that close what is loaded
    const std::shared_ptr<int> m_lastClosing = std::make_shared<int>(0);
};
