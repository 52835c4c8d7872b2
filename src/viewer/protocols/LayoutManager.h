// Hangs the series of a viewer window by the protocols that its users have captured.
#pragma once

#include "viewer/protocols/HangableStudies.h"
#include "viewer/protocols/HangingProtocol.h"

#include <QObject>

class IDataItem;
class IImageItem;
class IViewerWindow;
class TLoadAction;
class TPatient;
class TSeries;
class TStudyTree;
struct LayoutRating;

// Opens studies of the image database in the window, in place of what it shows: hung by the protocol that
// fits them, else in the layout of their modality. Returns at once; the images come by and by. The caller has
// asked about unsaved images that go. They may have been asked for earlier, by a wish that waits in the list
// of requests.
void NewDataLoaded(
    IViewerWindow& window, const TStudyTree& tree, const std::shared_ptr<TLoadAction>& wish = {});

// Opens the studies in the areas that are free. A window that is empty, or goes over to this patient, is
// divided for them: by a protocol that fits, else in the layout of their modality.
void LoadAllSeries(
    IViewerWindow& window, const TStudyTree& tree, const std::shared_ptr<TLoadAction>& wish = {});

// Called for the first image of a request for files, before it gets its place: they come to an empty window
// in the layout of their modality.
void HangFirst(const IDataItem& first);

// Knows which protocol and layout the window follows. It belongs to the window. Main thread only.
class TLayoutManager : public QObject
{
    Q_OBJECT
public:
    // Made on first use.
    static TLayoutManager& Of(IViewerWindow& window);
    // Null before the first use.
    static TLayoutManager* Find(IViewerWindow& window);

    // Opens the studies in place of what is loaded, or beside it.
    void Load(const TStudyTree& tree, bool onlyFreeAreas, const std::shared_ptr<TLoadAction>& wish);

    // An empty window takes the layout of that modality.
    void HangFirst(const QString& modality);

    // The window goes over to another patient: it is divided anew for what is loaded of him.
    void ShowPatient(const TPatient& patient);

    // False, and nothing changes, when the layout fits nothing that is loaded, or the user has switched
    // hanging protocols off.
    bool ApplyLayout(const THangingProtocol& protocol, const THangingProtocolLayout& layout);
    // Steps through the layouts of the protocol, over those that fit nothing and from the last to the first.
    // Without a protocol the one that fits best begins. False when none does.
    bool ApplyNextLayout() { return Step(1); }
    bool ApplyPreviousLayout() { return Step(-1); }

    // Null when there is none, or it was deleted.
    const THangingProtocol* GetCurrentProtocol() const;
    const THangingProtocolLayout* GetCurrentLayout() const;
    // False while the window shows a patient whom the current layout doesn't fit.
    bool FitsPatient() const;
    // The window may show another patient now.
    void CheckPatient();

    // What is loaded of the patient that the window shows.
    HangableStudies GetStudies() const;

    // A layout decides about the series of the studies that were opened with it, until the user divides the
    // window otherwise.
    bool DecidesAbout(const IImageItem& image) const;
    // The area of a series on its way to the screen, -1 when the layout doesn't show it. Nothing when it has
    // no say.
    std::optional<int> FindPosition(const TSeries& series, IImageItem& firstImage) const;

Q_SIGNALS:
    void LayoutChanged(); // the current layout, names of layouts, or whether the layout fits

private:
    explicit TLayoutManager(IViewerWindow& window);

    void Follow(const QString& protocol, const QString& layout, const HangableStudies& opened);
    void FollowNone(const QString& modality);
    void Hang(const TPatient& patient, const THangingProtocol& protocol, const LayoutRating& rating);
    std::vector<const THangingProtocolLayout*> LayoutsFrom(int direction) const;
    bool Step(int direction);
    bool ApplyBest();

    IViewerWindow& m_window;
    QString m_protocol;       // the name of its file
    QString m_layout;         // its section in the file of the protocol
    HangableStudies m_opened; // studies that came with the layout, as the image database knows them
    int m_patient = -1;       // whom the window showed last
};
