// Hangs the mammograms of a viewer window and keeps them side by side.
#pragma once

#include "filters/transform/TransformationSetting.h"
#include "interfaces/Filter.h"
#include "interfaces/GUIManager.h"
#include "viewer/mammo/MammoLayouts.h"

#include <QObject>

#include <optional>

class ISeries2SAConnection;
class IViewerWindow;
class TPatient;
class TSeries;

// It belongs to its window and hears of each mammogram that comes to an area there, whoever has put it there.
// In a grid of pairs the chest walls meet in the middle of their pair, and all breasts are seen at one size;
// zoom and pan of one reach the other one beside it. Window and level reach the other views of the study when
// the user wants it, unless he compares with the prior one. Main thread only.
class TMammographyHelper : public QObject, private IFilterEvents, private IGUIListener
{
public:
    // Made with the window.
    static TMammographyHelper& Of(IViewerWindow& window);

    // Hangs the mammograms of the patient that the view shows.
    void ApplyMammoLayout(const MammoLayout& layout, const IViewItem& view);
    // The window is divided for something else: what comes takes places of its own again.
    void EndMammoLayout() { m_chosen.reset(); }

    // Whether some mammograms hang in pairs: others come beside them then.
    bool HasPairs() const { return !m_places.empty(); }
    // Whether the user has chosen how this patient's mammograms hang. Those that are still being loaded don't
    // take places of their own then: call Complete.
    bool IsChosenFor(int patientKey) const;
    // Hangs what has come since, as soon as it is filed.
    void Complete();

private:
    // Where a mammogram hangs, and how that makes it lie.
    struct Place
    {
        std::weak_ptr<ISeries2SAConnection> connection;
        std::weak_ptr<ISeries2SAConnection> partner = {}; // of what hangs beside it
        Orientation orientation = {};
        Lean lean = Lean::None;
        QSizeF pixelSize = {};  // millimetres; the user may calibrate it
        int windowRevision = 0; // of the grey window when it was last looked at: only newer ones are shared
    };
    struct ChosenLayout
    {
        MammoLayout layout;
        std::weak_ptr<TPatient> patient;
        std::vector<std::weak_ptr<TSeries>> hung; // by the layout, area by area
    };

    explicit TMammographyHelper(IViewerWindow& window);

    void HangNews();

    void ViewsChanged(ISeriesArea& area) override;
    void Arrange();
    std::vector<Place> FindPlaces() const;
    static const Place* Find(const std::vector<Place>& places, const Place& place); // of the same connection
    // Null when no mammogram hangs beside it.
    const Place* FindPartner(const Place& place) const { return Find(m_places, {place.partner}); }
    bool IsUnchanged(const Place& place, const std::vector<Place>& former) const;
    static void Begin(Place& place);
    static void Release(const Place& place);
    void ShareRoom() const;

    void FilterChanged(const std::shared_ptr<IFilterSetting>& setting) override;
    void FollowPlacement(const Place& place) const;
    void FollowCalibration(Place& place) const;
    void FollowWindow(Place& place);

    IViewerWindow& m_window;
    std::optional<ChosenLayout> m_chosen; // by a function key
    std::vector<Place> m_places;          // of the mammograms that hang in pairs
    bool m_isChanging = false;            // by this object, not by the user
    std::vector<Subscription> m_subscriptions;
};

// The mammogram that tells whose images a function key hangs: the active one or, where the active area is
// empty, the first of the window. Null when it is another image, or mammography is switched off.
std::shared_ptr<IViewItem> FindMammogram(IViewerWindow& window, const std::shared_ptr<IViewItem>& active);
