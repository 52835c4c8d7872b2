// Pages as tables. A line is a heading, or a label with the value of the configuration object that stands
// beside it:
//
//     {text::Behaviour},
//     {text::ShowTheSeriesNumber, &TScoutConfig::ShowSeriesNo},
//     {text::LookEvery, &TIntegrationConfig::PollingIntervallSeconds, {.unit = Text(text::Seconds)}},
#pragma once

#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"
#include "frame/pages/ConfigPage.h"
#include "frame/pages/PageRow.h"

template <class T> struct ConfigValueType;
template <class T> struct ConfigValueType<ConfigValue<T>>
{
    using Type = T;
};

// Types with a field of their own, and those that can be a choice in a list.
template <class T>
concept HasField = std::is_same_v<T, int> || std::is_same_v<T, QString> || std::is_same_v<T,
    QStringList> || std::is_same_v<T, QColor> || std::is_same_v<T, ConfigFont>;
template <class T>
concept HasName =
    std::is_arithmetic_v<T> || std::is_enum_v<T> || std::is_same_v<T, QString> || std::is_same_v<T, QTime>;

template <class T> Binding<T> BindingOf(ConfigValue<T>& value)
{
    return {[&value] { return value.Get(); }, [&value](const T& changed) { value.Set(changed); }};
}

template <class C> class PageLine
{
public:
    // What leads from the object to the value: a pointer to its member, or a function.
    template <class Access>
    using ValueOf = typename ConfigValueType<std::remove_reference_t<std::invoke_result_t<Access, C&>>>::Type;

    PageLine(text::Number heading)
        : m_add([heading](TConfigPage& page, C&) { page.AddHeading(heading); })
    {
    }

    template <class Access>
    requires std::invocable<Access, C&> PageLine(
        text::Number label, Access access, FieldOptions<ValueOf<Access>> options = {})
        : m_add([label, access, options = std::move(options)](TConfigPage& page, C& config) {
            AddValue(page, label, std::invoke(access, config), options);
        })
    {
    }

    // For what isn't one value with its label.
    PageLine(std::function<void(TConfigPage&, C&)> add)
        : m_add(std::move(add))
    {
    }

    void AddTo(TConfigPage& page, C& config) const { m_add(page, config); }

private:
    template <class T>
    static void AddValue(
        TConfigPage& page, text::Number label, ConfigValue<T>& value, FieldOptions<T> options)
    {
        if (const ConfigRange<T>* valid = value.GetRange(); valid && !options.range)
            options.range = *valid;
        if constexpr (std::is_same_v<T, bool>) {
            if (options.choices.empty())
                return page.AddWide(MakeCheckBox(Text(label), BindingOf(value)));
        }
        if constexpr (HasField<T>) {
            if (options.choices.empty())
                return page.AddField(label, MakeEditor(BindingOf(value), options));
        }
        if constexpr (HasName<T>)
            page.AddField(label, MakeChoice(BindingOf(value), options));
    }

    std::function<void(TConfigPage&, C&)> m_add;
};

// Changes are seen on the images at once, and taken back by Cancel.
template <class C>
std::function<std::unique_ptr<TConfigPage>()> EditAtOnce(C& (*shared)(), std::vector<PageLine<C>> lines)
{
    return [shared, lines = std::move(lines)] {
        auto page = std::make_unique<TConfigPage>(shared());
        for (const PageLine<C>& line : lines)
            line.AddTo(*page, shared());
        return page;
    };
}

// Changes are in force when they are saved.
template <class C>
std::function<std::unique_ptr<TConfigPage>()> EditCopy(C& (*shared)(), std::vector<PageLine<C>> lines)
{
    // A base of the page, so that the object is there before the page's own part begins and until that has
    // ended.
    struct Own
    {
        C config;
    };
    struct Page : private Own, public TConfigPage
    {
        explicit Page(C& inForce)
            : TConfigPage(Own::config, &inForce)
        {
        }
        C& GetOwn() { return Own::config; }
    };
    return [shared, lines = std::move(lines)]() -> std::unique_ptr<TConfigPage> {
        auto page = std::make_unique<Page>(shared());
        for (const PageLine<C>& line : lines)
            line.AddTo(*page, page->GetOwn());
        return page;
    };
}
