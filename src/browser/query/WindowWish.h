// Brings what is retrieved into a viewer window, beside what is loaded or in its place.
#pragma once

#include "browser/sources/ViewerWish.h"
#include "data/container/StudyLoader.h"

#include <QPointer>
#include <QWidget>

class IViewerWindow;

class TWindowWish : public IViewerWish
{
public:
    // Made in the main thread when the user asks for images. Loaded patients are closed when the first new
    // image is there, as a node may have none. When unsaved images would go the user is asked, in front of
    // the list.
    TWindowWish(IViewerWindow& window, QWidget* list, bool closesLoaded);
    ~TWindowWish() override;

    bool Add(const std::shared_ptr<TLoadAction>& request) override;
    void Gather(const TStudyTree& studies) override;
    void ShowEmpty(const TImageKeys& study) override;
    bool End() override;

private:
    bool IsAlive() const;
    bool MayCloseLoaded();
    void Open(const TStudyTree& studies);

    IViewerWindow& m_window;
    const QPointer<QWidget> m_widget; // null once the window is deleted
    const QPointer<QWidget> m_list;
    const bool m_closesLoaded;
    const std::shared_ptr<TLoadAction> m_wish; // holds a place among the load requests for those to come
    bool m_mayCloseLoaded = false;             // settled once, so that the user isn't asked again
    bool m_isOnScreen = false;
    bool m_hasEnded = false;
    TStudyTree m_gathered;
};
