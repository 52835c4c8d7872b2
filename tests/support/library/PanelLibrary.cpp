// Stands in for a library that another maker has written for the workstation: a panel and a filter. It calls
// what the program has, and registers as the program's own rooms do.

#include "filters/enhancement/PropertiesFilter.h"
#include "filters/framework/ValueSetting.h"
#include "foundation/services/PluginServices.h"
#include "frame/actions/PluginManager.h"
#include "frame/panels/ExtForm.h"
#include "interfaces/DataItem.h"
#include "interfaces/ViewItem.h"

#include <QLabel>
#include <QVBoxLayout>

namespace {

// Shows the patient's name of the current view in a panel and inverts grey values in a filter.
// RegisterLibrary is the entry point: it hands the filter to the services and the panel's
// description to the panel manager, which can make panels from it later. The filter's switch
// travels from the properties into a setting, and from there into the loop over the pixels.
class TNamePanel : public TExtForm
{
public:
    explicit TNamePanel(QWidget* parent)
        : TExtForm(parent)
        , m_name(new QLabel(this))
    {
        setObjectName("NamePanel");
        auto* layout = new QVBoxLayout(this);
        layout->addWidget(m_name);
    }

protected:
    void ShowView(const std::shared_ptr<IViewItem>& view) override
    {
        // Without a view the name is cleared. A view has to have a data item, as it is
        // dereferenced unchecked.
        m_name->setText(view ? view->GetDataItem()->GetPatientName() : QString());
    }

private:
    QLabel* m_name;
};

struct NegativeValues
{
    static constexpr char kSettingName[] = "TNegativeSetting";
    bool isOn = false;
};

class TNegativeFilter : public TPropertiesFilter
{
public:
    TNegativeFilter()
        : TPropertiesFilter("{6B1B8C04-9D6A-4E39-8C05-0E3B4C4A1D5E}", "Negative",
            {{.name = "Negative", .caption = "Negative", .isSwitch = true}})
    {
    }

    std::shared_ptr<IFilterSetting> CreateFilterSetting() override
    {
        // Needs a filter that a shared_ptr already owns, as the one made in RegisterLibrary is.
        return std::make_shared<TValueSetting<NegativeValues>>(shared_from_this());
    }
    void ApplyProperties(IFilterSetting& setting, const FilterProperties& properties) override
    {
        // Any number but 0 means on. The name has to match the one given to the constructor.
        dynamic_cast<TValueSetting<NegativeValues>&>(setting).SetValues(
            {ValueOf(properties, "Negative") != 0});
    }
    bool ApplyFilter(
        IViewItem*, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override
    {
        // A setting of another type makes the cast throw std::bad_cast.
        const bool isOn = dynamic_cast<TValueSetting<NegativeValues>&>(*setting).GetValues().isOn;
        // When off, the values are copied, because the destination has to be filled either way.
        for (int y = 0; y < source->GetHeight(); ++y)
            std::ranges::transform(source->GetWords(y), destination.GetWords(y).begin(),
                [isOn](std::uint16_t grey) { return static_cast<std::uint16_t>(isOn ? ~grey : grey); });
        return true;
    }
};

}

extern "C" void RegisterLibrary()
{
    TPluginServices::Instance().Register<IFilter>(std::make_shared<TNegativeFilter>());
    GetPluginManager()->AddPanels({{.guid = "{0D7E4B62-1A0F-4C53-9C9B-7E9B1D6E2F11}",
        .name = "Name",
        .title = text::PatientName,
        .icon = "user-identity",
        .command = {"{B0A0B2F6-5A0D-4BB4-8E5E-3C7D1F3B9A22}", "actShowName"},
        .make = [](QWidget* parent) { return new TNamePanel(parent); }}});
}
