// The macro that is applied to a view.
#pragma once

#include "filters/framework/ValueSetting.h"
#include "filters/macros/FilterMakro.h"
#include "filters/windowlevel/WindowLevelSetting.h"

#include <QUuid>

struct FilterMakroValues
{
    static constexpr char kSettingName[] = "TFilterMakroFS";

    FilterMakroPtr makro{}; // null: none, or one that this workstation doesn't have
    QString name{};         // as it is stored with the image
    QString sectionName{};
    QUuid guid{};
    ChosenCurve curve{}; // goes with the macro
};

// Belongs to one view. What goes with an image is the name of the macro; its strengths are those of the
// workstation.
class TFilterMakroFS : public TValueSetting<FilterMakroValues>, public IDataReadWrite
{
public:
    using TValueSetting::TValueSetting;

    bool GetActive() const override; // without a macro there is nothing to do
    void Reset(IViewItem& view) override;

    QString GetSection() const override { return QStringLiteral("FilterMakroSettings"); }
    void ReadData(IDataReader& reader) override;
    void WriteData(IDataWriter& writer) override;
};

// Runs the filters of the view's macro.
class TFilterMakroFilter : public TPropertiesFilter
{
public:
    static constexpr std::string_view kID = "{322D40DE-BDAF-4F2A-8B3D-DBD7D7EEAB09}";

    TFilterMakroFilter();

    std::shared_ptr<IFilterSetting> CreateFilterSetting() override;
    std::shared_ptr<IFilterSetting> StartSetting(IViewItem& view) override;
    bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override;
};

// Gives the views a macro, which starts from the image as it was without one; null brings that back. Other
// images than grey ones have none. Main thread.
void ApplyFilterMakro(const std::vector<std::shared_ptr<IViewItem>>& views, const FilterMakroPtr& makro);
// True when both got their macro at once.
bool HaveMakroInCommon(const IViewItem& one, const IViewItem& other);
// Gives a view that has the same macro its new strengths.
void TuneFilterMakro(IViewItem& view, const FilterMakroPtr& makro);
FilterMakroPtr GetFilterMakro(const IViewItem& view);
// A macro brings a curve. It is shown in place of the window's own one, until the user chooses another.
void ShowMakroCurve(const IViewItem& view, WindowLevelValues& values);
