// Hangs the mammograms of a viewer window and keeps them side by side.
#pragma once

#include "interfaces/Filter.h"
#include "viewer/mammo/MammoLayouts.h"

#include <QObject>
#include <QSizeF>

#include <optional>

class IImageItem;
class ISeriesArea;
class ISeriesGrid;
class IViewerWindow;
class TPatient;
class TSeries;
struct TransformationValues;
struct WindowLevelValues;

// It belongs to its window and knows what hangs there. Zoom and pan of one breast reach the other one beside
// it, so that both are seen at one size. Window and level reach all views when the user wants it and the
// layout has the current study only. Main thread only.
class TMammographyHelper : public QObject, private IFilterEvents
{
public:
    // Made on first use.
    static TMammographyHelper& Of(IViewerWindow& window);

    // Hangs the mammograms of the patient that the view shows.
    void ApplyMammoLayout(const MammoLayout& layout, const IViewItem& view);

    // The window has been divided anew, for the views of one study or of more.
    void BeginLayout(bool hasPriors);
    // Mammograms hang as a function key or their arrival has arranged them: others come beside them.
    bool IsArranged() const;
    // The user has chosen how this patient's mammograms hang. Those that are still being loaded don't take
    // places of their own then: call Complete.
    bool IsChosenFor(int patientKey) const;
    // Hangs what has come since, as soon as it is filed.
    void Complete();
    // Shows a mammogram with its chest wall at the edge of the area.
    void Hang(TSeries& series, IImageItem& image, ISeriesArea& area, bool isMirrored = false);

private:
    struct Place
    {
        std::weak_ptr<TSeries> series;
        QSizeF size = {}; // of the image in millimetres as it is shown; empty when it isn't known
        std::shared_ptr<IFilterSetting> placement = {}; // with which it began
        int windowRevision = 0;                         // of the window that the others have too
    };

    explicit TMammographyHelper(IViewerWindow& window);

    void HangNews();

    void ShareRoom();
    void FilterChanged(const std::shared_ptr<IFilterSetting>& setting) override;
    void FollowPlacement(int area);
    void FollowWindow(int area);
    std::shared_ptr<IViewItem> GetView(int area) const; // null when something else hangs there

    IViewerWindow& m_window;
    std::optional<MammoLayout> m_chosen; // by a function key
    std::weak_ptr<TPatient> m_patient;   // of the chosen layout
    bool m_sharesWindow = false;
    std::vector<Place> m_places; // area by area
    bool m_isChanging = false;   // by this object, not by the user
    std::vector<Subscription> m_filters;
};

// The mammogram that tells whose images a function key hangs: the active one or, where the active area is
// empty, the first of the window. Null when it is another image, or mammography is switched off.
std::shared_ptr<IViewItem> FindMammogram(IViewerWindow& window, const std::shared_ptr<IViewItem>& active);
