// Filters, their settings for one view, and the order in which they run.
#pragma once

#include "interfaces/Buffers.h"
#include "interfaces/RegisteredInterface.h"
#include "platform/ObserverList.h"

class IDataReader;
class IDataWriter;
class IFilter;
class IViewItem;
class IViewPort;
struct MouseInput;

// The state of one filter for one view. Filters read it in the filter thread while the user changes it, so
// both hold its lock: readers a ReadGuard on GetSync, writers an EditSetting (below).
class IFilterSetting
{
public:
    virtual ~IFilterSetting() = default;

    virtual IFilter& GetFilter() const = 0;
    virtual TMultiReadExclusiveWriteSync& GetSync() const = 0;

    // An inactive setting's filter is skipped. A change counts as a change of the setting.
    virtual bool GetActive() const = 0;
    virtual void SetActive(bool active) = 0;

    // Follows a change made under the write lock, after its release: counts it, shares the setting with the
    // views of the chosen scope when a view is given, and tells the filter's listeners in the main thread.
    virtual void Changed(IViewItem* view) = 0;
    virtual int GetChangeCount() const = 0;
    // Another number after each change that the user made; copies keep it. What filters find out while they
    // render, as a first window, leaves it.
    virtual int GetUserRevision() const = 0;
    // The revision that it had when it was read from a file of the image.
    virtual int GetStoredRevision() const = 0;
    virtual void MarkAsStored() = 0;

    // Takes the start values from the view's image and becomes the view's setting.
    virtual void Reset(IViewItem& view) = 0;
    virtual bool IsInitialized() const = 0;

    virtual std::shared_ptr<IFilterSetting> Clone() const = 0;
    virtual void Assign(const IFilterSetting& source) = 0; // raises for a setting of another filter
};

// Changes a setting under its write lock and makes the change known, also when the change ends with an
// exception. Every view of the scope gets the setting when a view is given.
template <class Setting, class Change> void EditSetting(Setting& setting, IViewItem* view, Change change)
{
    try {
        const WriteGuard guard(setting.GetSync());
        change(setting);
    } catch (...) {
        setting.Changed(view);
        throw;
    }
    setting.Changed(view);
}

// The views that a change of one view reaches.
enum class ViewScope : std::uint8_t
{
    Instance = 0,
    Patient = 2,
    Study = 3,
    Series = 4
};

// Gives a changed setting to every view of the scope, the given view included. Main thread only.
class IScopeService : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{E101E549-9D75-4C7C-8204-AA5D6D8443D0}";

    virtual ViewScope GetScope() const = 0;
    virtual void SetScope(ViewScope scope) = 0;
    virtual void ApplyToScope(IViewItem& view, const std::shared_ptr<IFilterSetting>& setting) = 0;
};

// Settings that stay with an image: the next view of it has them, and its companion files hold them.
class IDataReadWrite
{
public:
    virtual ~IDataReadWrite() = default;
    // Both are called with the section chosen. A setting that uses other sections of the file chooses them
    // itself.
    virtual void ReadData(IDataReader& reader) = 0;
    // May be called in any thread, while the setting is being changed. Keys that aren't written anew stay in
    // the file.
    virtual void WriteData(IDataWriter& writer) = 0;
    // An empty name stands for the section that is named after the filter's GUID.
    virtual QString GetSection() const { return {}; }
};

// Tool windows that show a filter's state; called in the main thread.
class IFilterEvents
{
public:
    virtual ~IFilterEvents() = default;
    // The setting is null when the filter itself was switched on or off.
    virtual void FilterChanged(const std::shared_ptr<IFilterSetting>& setting) = 0;
};

// One image operation. It keeps no state of a view, since views are rendered in several threads.
class IFilter : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{6C76A8FA-35C0-4FC6-82FC-0FAD5A9C5A5E}";

    virtual std::string_view GetFilterID() const = 0;   // one of filterid
    virtual std::string_view GetCategoryID() const = 0; // one of filtercategory

    // The place of the filter in the filter list and in every view's settings. It is set once.
    virtual int GetID() const = 0;
    virtual void SetID(int id) = 0;

    virtual bool GetEnabled() const = 0;
    // The drawings of a filter that isn't enabled are left out. Returns the former value.
    virtual bool SetEnabled(bool enabled) = 0;
    virtual bool GetActive() const = 0; // the tool that the user picked
    virtual void SetActive(bool active) = 0;

    virtual std::shared_ptr<IFilterSetting> CreateFilterSetting() = 0;
    // The setting with which a new view begins. It is among the view's settings then. Null leaves the filter
    // out of the view.
    virtual std::shared_ptr<IFilterSetting> StartSetting(IViewItem& view) = 0;

    // Whether the filter can work on this view at all.
    virtual bool CanHandle(IViewItem& view) const = 0;
    // Whether the filter takes a mouse press at that point, in place of the tool of the mouse button: because
    // the user has picked it, or because one of its drawings has a handle there.
    virtual bool IsApplicable(IViewPort& viewPort, const MouseInput& input) const = 0;

    // Reads source and writes every pixel of destination. For drawing filters both are the same picture.
    // False when nothing usable was written. The caller has locked both.
    virtual bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) = 0;

    virtual Subscription AddListener(IFilterEvents* listener) = 0;
    virtual void SettingChanged(const std::shared_ptr<IFilterSetting>& setting) = 0;
};

// The settings of one view, one slot for each registered filter.
class IFilterSettingsList
{
public:
    virtual ~IFilterSettingsList() = default;

    virtual std::shared_ptr<IFilterSetting> FindSetting(std::string_view filterID) const = 0;
    virtual void PutSetting(const std::shared_ptr<IFilterSetting>& setting) = 0;
    virtual void RemoveSetting(std::string_view filterID) = 0;
    virtual std::vector<std::shared_ptr<IFilterSetting>>
    GetSettings() const = 0; // those present, in filter order

    // Whether the filter works on the view: it has an active setting, and the user hasn't switched it off.
    virtual bool Runs(std::string_view filterID) const = 0;
    // To be called for pictures that leave the screen. From now on only the settings decide which filters
    // work.
    virtual void IgnoreSwitches() = 0;

    // Tells that the picture shows the setting as it was at that change count, which has to be read before
    // the filter is applied.
    virtual void MarkApplied(const IFilterSetting& setting, int changeCount) = 0;
};

// The kinds of filters, in the order in which they run.
namespace filtercategory {
inline constexpr std::string_view RawFetch = "{24579802-E22B-4E54-829C-C8025E6118BC}";
inline constexpr std::string_view Enhancement = "{4B80C22E-DC7C-4AAE-9B12-A4243E22CA75}";
inline constexpr std::string_view Transformation = "{0EF33CF6-A983-4EA5-8C16-85369D0AB4B4}";
inline constexpr std::string_view WindowLevel = "{253EE89A-9351-429C-8EA2-D3B29412ECBC}";
inline constexpr std::string_view Overlays = "{B14E34C9-F9B9-45D2-9229-C04C2A390E71}";
inline constexpr std::string_view Annotations = "{70913027-49B0-4664-ACD1-054B11F88415}";
inline constexpr std::string_view FinalCopy = "{83F5D758-3E4E-47A0-898E-0AB866219551}";
}

// The filters that others ask for by name.
namespace filterid {
inline constexpr std::string_view RawFetch = "{9CA9AB4D-4E2D-47A1-81BD-CF38D5BB43DA}";
inline constexpr std::string_view Transformation = "{0AAE6AFE-08E5-4D9B-A992-AC2FEE1E21C9}";
inline constexpr std::string_view WindowLevel = "{FC1D679A-DD19-45C9-8399-9EA702F81B9A}";
inline constexpr std::string_view Null = "{42C10E8D-EF14-417C-A02B-E1F0C685B355}";
inline constexpr std::string_view Annotation = "{89F48022-5447-4A6C-A656-01E24DF01C01}";
inline constexpr std::string_view Magnifier = "{A908C9DA-87C8-41EE-A3C8-36060F80776D}";
inline constexpr std::string_view ImageOverlay = "{C4AFB7D4-3D15-486D-9E48-B149987F7E02}";
inline constexpr std::string_view Measurements = "{DAF1AD79-3C46-4267-BF6D-3C5A594A7C9F}";
inline constexpr std::string_view ScoutLines = "{A85231CB-278D-4C5D-998F-800F2309567F}";
// The setting of the grid is inactive until the user wants to see it.
inline constexpr std::string_view Grid = "{E16738F1-E867-4CA9-8A33-94B81D580624}";
// Marks the place of the 3D cursor.
inline constexpr std::string_view ReferenceMark = "{49899126-E972-4781-A253-CC697E63588A}";
inline constexpr std::string_view CADFindings = "{1875B7E4-D50C-4852-AFAB-E68C76179B9C}";
}
