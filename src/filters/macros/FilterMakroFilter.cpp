/*
 * Puts macros onto views and runs their filters on the images. The choice is kept in the
 * TFilterMakroFS of each view: ApplyFilterMakro sets or removes it, TuneFilterMakro exchanges its
 * strengths, and ApplyFilter runs the steps of the macro found there. Stored data has only names
 * and a GUID, from which ReadData finds the macro in the list again. A macro brings a curve along,
 * which ShowMakroCurve passes on to the window values.
 */
#include "filters/macros/FilterMakroFilter.h"

#include "foundation/services/PluginServices.h"
#include "interfaces/Serializer.h"

namespace {

const QString kName = QStringLiteral("MakroName");
const QString kGuid = QStringLiteral("MakroGUID");
const QString kSectionName = QStringLiteral("MakroSectionName");

std::shared_ptr<TFilterMakroFS> FindSetting(const IViewItem& view)
{
    return std::dynamic_pointer_cast<TFilterMakroFS>(view.FindFilterSetting(TFilterMakroFilter::kID));
}

// The number of the curve that goes with a macro.
int CurveOf(const FilterMakro& makro)
{
    // Numbers from 1 to kCurveCount - 1 count as curves. The default -1, 0 and anything too high
    // give 0.
    const bool isCurve = makro.lutNumber > 0 && makro.lutNumber < ILUTContainer::kCurveCount;
    return isCurve ? makro.lutNumber : 0;
}

void PutMakro(FilterMakroValues& values, const FilterMakroPtr& makro)
{
    // Without a macro the curve in the values stays as it is.
    values.makro = makro;
    if (makro)
        ChooseCurve(values.curve, CurveOf(*makro));
}

}

bool TFilterMakroFS::GetActive() const
{
    return GetValues().makro != nullptr;
}

void TFilterMakroFS::Reset(IViewItem& view)
{
    SetValues({});
    TValueSetting::Reset(view);
}

void TFilterMakroFS::ReadData(IDataReader& reader)
{
    FilterMakroValues values;
    {
        const ReadPass pass(reader);
        values.name = reader.ReadString(kName, {});
        values.sectionName = reader.ReadString(kSectionName, {});
        values.guid = QUuid(reader.ReadString(kGuid, {}));
    }
    // Data without a section name is looked up by name. If the list or the macro is missing, the
    // names stay in the values, so WriteData stores them again and the choice isn't lost, though
    // the setting is inactive.
    const auto makros = FindService<TFilterMakroList>();
    if (makros)
        PutMakro(values,
            values.sectionName.isEmpty() ? makros->FindByName(values.name)
                                         : makros->FindBySectionName(values.sectionName));
    SetValues(values);
}

void TFilterMakroFS::WriteData(IDataWriter& writer)
{
    const FilterMakroValues values = GetValues();
    WritePass pass(writer);
    writer.WriteString(kName, values.name);
    writer.WriteGUID(kGuid, values.guid);
    writer.WriteString(kSectionName, values.sectionName);
    pass.Commit();
}

TFilterMakroFilter::TFilterMakroFilter()
    : TPropertiesFilter(kID, QStringLiteral("Filter macro"))
{
}

std::shared_ptr<IFilterSetting> TFilterMakroFilter::CreateFilterSetting()
{
    return std::make_shared<TFilterMakroFS>(shared_from_this());
}

std::shared_ptr<IFilterSetting> TFilterMakroFilter::StartSetting(IViewItem& view)
{
    // Goes to TFilter by name, past the direct base TPropertiesFilter.
    return TFilter::StartSetting(view);
}

bool TFilterMakroFilter::ApplyFilter(
    IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting)
{
    const auto* own = dynamic_cast<TFilterMakroFS*>(setting);
    const auto makro = own ? own->GetValues().makro : nullptr;
    // Works only on images with two bytes per pixel. For others, and without a macro, false comes
    // back before the destination is touched.
    if (!makro || !source || source->GetBytesPerPixel() != 2)
        return false;
    return ApplyInTurn(static_cast<int>(makro->steps.size()), *source, destination,
        [&](int i, IImgBuffer& from, IImgBuffer& to) {
            // i is the place in the list, not the number in the file: if the file's step 1 was
            // skipped, i = 1 is the step with number 2.
            const FilterMakro::Step& step = makro->steps[i];
            // Made anew for each run to carry the macro's strengths, so the view's own setting of
            // that filter isn't used for them.
            const auto strength = step.filter->CreateFilterSetting();
            step.filter->ApplyProperties(*strength, step.properties);
            return step.filter->ApplyFilter(view, &from, to, strength.get());
        });
}

void ApplyFilterMakro(const std::vector<std::shared_ptr<IViewItem>>& views, const FilterMakroPtr& makro)
{
    // Prepared once for all the views. A null macro leaves everything at its defaults, which takes
    // the macro off.
    FilterMakroValues values;
    if (makro)
        values = {.name = makro->name, .sectionName = makro->sectionName};
    PutMakro(values, makro);
    for (const auto& view : views) {
        const auto current = FindSetting(*view);
        // Views without this setting are passed over. When a macro is taken off, those that have
        // none are left alone too, but putting one on replaces the values even if it is the same,
        // and with them the curve.
        if (current && (makro || current->GetValues().makro))
            ReplaceSetting<TFilterMakroFS>(dynamic_cast<TFilter&>(current->GetFilter()), *view,
                SettingScope::View, [&](FilterMakroValues& changed) { changed = values; });
    }
}

bool HaveMakroInCommon(const IViewItem& one, const IViewItem& other)
{
    const auto setting = FindSetting(one);
    const auto second = FindSetting(other);
    const FilterMakroValues values = setting ? setting->GetValues() : FilterMakroValues();
    return values.makro && second && second->GetValues().curve.choice == values.curve.choice;
}

void TuneFilterMakro(IViewItem& view, const FilterMakroPtr& makro)
{
    const auto current = FindSetting(view);
    const auto former = current ? current->GetValues().makro : nullptr;
    // Only a view that still has the macro of this section changes, and only its strengths: the
    // curve in its values stays. When the view has a macro, the new one must not be null.
    if (former && former->sectionName == makro->sectionName)
        ReplaceSetting<TFilterMakroFS>(dynamic_cast<TFilter&>(current->GetFilter()), view, SettingScope::View,
            [&](FilterMakroValues& values) { values.makro = makro; });
}

FilterMakroPtr GetFilterMakro(const IViewItem& view)
{
    const auto setting = FindSetting(view);
    return setting ? setting->GetValues().makro : nullptr;
}

void ShowMakroCurve(const IViewItem& view, WindowLevelValues& values)
{
    const auto setting = FindSetting(view);
    const FilterMakroValues own = setting ? setting->GetValues() : FilterMakroValues();
    // The higher choice wins: a macro's curve 3 replaces choice 0 but not choice 5. The cast
    // limits the assignment to the curve part, so the other window values stay.
    if (own.makro && own.curve.choice > values.choice)
        static_cast<ChosenCurve&>(values) = own.curve;
}
