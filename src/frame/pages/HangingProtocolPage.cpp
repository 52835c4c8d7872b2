/*
 * Builds the page on which the user sets, for each modality, how series and images are arranged.
 * ShownProtocol holds what is chosen on the page: the modality, the series area and whether areas
 * may differ. The editors share it through a shared pointer and read and write the protocols by
 * way of it. Choosing another modality or area shows the whole page anew, so the fields and the
 * preview follow. Fields are disabled while the modality has no protocol in use.
 */
#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"
#include "frame/config/viewer/HangingProtocolConfig.h"
#include "frame/pages/PageLines.h"
#include "frame/pages/RegisterPages.h"
#include "frame/pages/TilingPreview.h"
#include "interfaces/Viewer.h"

#include <QCheckBox>
#include <QComboBox>
#include <QHBoxLayout>
#include <QLabel>

namespace {

// The most columns, and the most rows, of images within one series area.
constexpr int kMostImages = 10;

// What the page shows of the protocols.
class ShownProtocol
{
public:
    // Keeps references only: the page and the configuration must outlive this object.
    ShownProtocol(TConfigPage& page, THangingProtocolConfig& config)
        : m_page(page)
        , m_config(config)
    {
    }

    const QString& GetModality() const { return m_modality; }
    void Choose(const QString& modality)
    {
        // Area and permission belong to the protocol shown before. They are reset before the page
        // is shown again, or the new protocol would appear with the old one's state.
        m_modality = modality;
        m_area = 0;
        m_isPerArea.reset();
        m_page.ShowValues();
    }
    int GetArea() const { return m_area; }
    void ChooseArea(int area)
    {
        m_area = area;
        m_page.ShowValues();
    }

    // Empty when no protocol is in use for the modality; the check box is then off and the fields
    // are disabled.
    std::optional<THPProtocol> Get() const { return m_config.FindProtocol(m_modality, false, true); }
    // Applies a change to the stored protocol of the modality, whose name is compared without
    // regard to case. If there is none, nothing happens, so callers need not test for it.
    template <class Change> void Edit(Change change)
    {
        m_config.Protocols.Edit([&](std::vector<THPProtocol>& protocols) {
            const auto found = std::ranges::find_if(protocols, [&](const THPProtocol& protocol) {
                return protocol.name.compare(m_modality, Qt::CaseInsensitive) == 0;
            });
            if (found != protocols.end())
                change(*found);
        });
    }

    // A new protocol begins as the default one.
    void Activate(bool active)
    {
        // An existing protocol only has its flag changed, so its layout comes back when it is
        // switched on again. The search differs from that in Get because inactive ones have to be
        // found too; otherwise a second protocol of the same name would be added.
        if (m_config.FindProtocol(m_modality, false, false))
            return Edit([&](THPProtocol& protocol) { protocol.inactive = !active; });
        THPProtocol protocol;
        // The grid of 2 by 2 counts only if there is no default protocol to copy.
        protocol.seriesAreaColumns = protocol.seriesAreaRows = 2;
        protocol = m_config.GetDefaultProtocol().value_or(protocol);
        // These follow the copy, which brings the default's name and shortcut with it. The
        // shortcut is cleared so that two protocols do not share one.
        protocol.name = m_modality;
        protocol.inactive = false;
        protocol.shortcut.clear();
        m_config.Protocols.Edit([&](auto& protocols) { protocols.push_back(protocol); });
    }

    // Changes one side of the series grid. The chosen area goes back to the first, since the old
    // one may lie outside the new grid. The new count is set before the product is formed: 2 by 2
    // areas with a third column give 6, not 4.
    void SetSeries(int THPProtocol::*side, int count)
    {
        m_area = 0;
        Edit([&](THPProtocol& protocol) {
            protocol.*side = count;
            protocol.ClearSeriesAreaAssignments(protocol.seriesAreaColumns * protocol.seriesAreaRows);
        });
    }

    // The user's choice comes first. Without one, areas differ if the protocol has assignments of
    // their own for them; no protocol means no.
    bool IsPerArea() const
    {
        const auto protocol = Get();
        return m_isPerArea.value_or(protocol && protocol->HasSeriesAreaAssignments());
    }
    // Permission for areas to differ changes the protocol only when the user makes one differ.
    void SetPerArea(bool perArea)
    {
        // Read before anything is cleared: the grid of the chosen area becomes the one for all
        // areas, so what the user sees stays.
        const THPProtocol::Grid shown = GetImages();
        m_isPerArea = perArea;
        if (!perArea)
            Edit([&](THPProtocol& protocol) {
                protocol.ClearSeriesAreaAssignments();
                protocol.imageColumns = shown.columns;
                protocol.imageRows = shown.rows;
            });
        m_page.ShowValues();
    }

    // The grid in force for the chosen area. Each side is decided separately: an area with 3
    // columns and 0 rows in a protocol of 2 by 2 gives 3 by 2. An area without an entry uses the
    // protocol's grid.
    THPProtocol::Grid GetImages() const
    {
        const THPProtocol protocol = Get().value_or(THPProtocol());
        const THPProtocol::Grid own =
            m_area < std::ssize(protocol.areas) ? protocol.areas[m_area] : THPProtocol::Grid();
        return {own.columns > 0 ? own.columns : protocol.imageColumns,
            own.rows > 0 ? own.rows : protocol.imageRows};
    }
    void SetImages(THPProtocol::Grid images)
    {
        Edit([&](THPProtocol& protocol) {
            // Only an area that has an entry can get a grid of its own; in all other cases the
            // change applies to the whole protocol.
            if (IsPerArea() && m_area < std::ssize(protocol.areas))
                protocol.areas[m_area] = images;
            else
                std::tie(protocol.imageColumns, protocol.imageRows) = std::tie(images.columns, images.rows);
        });
    }

    // The usual modalities in fixed order, then the names of further protocols in capitals, each
    // once.
    std::vector<QString> GetModalities() const
    {
        std::vector<QString> names;
        for (const QString& name :
            QStringLiteral("DEFAULT CR CT ES DX NM MG MR RF OT SC SR US XA").split(u' '))
            names.push_back(name);
        for (const THPProtocol& protocol : m_config.Protocols.Get())
            if (std::ranges::find(names, protocol.name.toUpper()) == names.end())
                names.push_back(protocol.name.toUpper());
        return names;
    }

private:
    TConfigPage& m_page;
    THangingProtocolConfig& m_config;
    QString m_modality = QStringLiteral("DEFAULT");
    int m_area = 0;
    std::optional<bool> m_isPerArea; // empty until the user chooses: the protocol decides
};
using Shown = std::shared_ptr<ShownProtocol>;

// Wraps an editor so that it can be used only while there is a protocol. Its own show runs first,
// and storing is unchanged.
Editor EnabledWithProtocol(const Shown& shown, const Editor& editor)
{
    return {editor.widget,
        [shown, editor] {
            editor.show();
            editor.widget->setEnabled(shown->Get().has_value());
        },
        editor.store};
}

Editor MakeModalityBox(const Shown& shown)
{
    auto* box = new QComboBox;
    QObject::connect(
        box, &QComboBox::textActivated, box, [shown](const QString& name) { shown->Choose(name); });
    return {box, [box, shown] {
                const std::vector<QString> names = shown->GetModalities();
                // Refilled only when the number of names has changed, as after a protocol for a
                // further modality was added.
                if (box->count() != std::ssize(names)) {
                    box->clear();
                    box->addItems(QStringList(names.begin(), names.end()));
                }
                box->setCurrentText(shown->GetModality());
            }};
}

// Two fields in one line: "Columns 2  Rows 3".
Editor MakeGridFields(const Binding<int>& columns, const Binding<int>& rows, int most)
{
    // One widget holds both fields, so that the page can treat them as a single editor.
    auto* both = new QWidget;
    auto* layout = new QHBoxLayout(both);
    layout->setContentsMargins(0, 0, 0, 0);
    const Editor fields[] = {
        MakeEditor(columns, {.range = Clamp(1, most)}), MakeEditor(rows, {.range = Clamp(1, most)})};
    for (const auto& [label, field] :
        {std::pair(text::LayoutColumns, fields[0]), std::pair(text::LayoutRows, fields[1])}) {
        auto* text = new QLabel(Text(label));
        text->setBuddy(field.widget);
        field.widget->setMinimumWidth(text->fontMetrics().averageCharWidth() * 10);
        layout->addWidget(text);
        layout->addWidget(field.widget);
    }
    // Show and store are passed on to both fields. The editors are captured as copies because the
    // array ends with this function.
    return {both,
        [first = fields[0], second = fields[1]] {
            first.show();
            second.show();
        },
        [first = fields[0], second = fields[1]] {
            first.store();
            second.store();
        }};
}

// Binds one side of the series grid. Without a protocol the value of a newly made THPProtocol is
// shown.
Binding<int> SeriesSide(const Shown& shown, int THPProtocol::*side)
{
    return {[shown, side] { return shown->Get().value_or(THPProtocol()).*side; },
        [shown, side](int count) { shown->SetSeries(side, count); }};
}

// Binds one side of the image grid. The other side is read first, as SetImages writes both: if an
// area without its own grid shows 2 by 3 and gets 4 columns, it stores 4 by 3.
Binding<int> ImageSide(const Shown& shown, int THPProtocol::Grid::*side)
{
    return {[shown, side] { return shown->GetImages().*side; },
        [shown, side](int count) {
            THPProtocol::Grid images = shown->GetImages();
            images.*side = count;
            shown->SetImages(images);
        }};
}

// The preview also serves as input: a click on an area makes it the one that the image fields
// refer to.
Editor MakePreview(const Shown& shown)
{
    auto* preview = new TTilingPreview;
    QObject::connect(
        preview, &TTilingPreview::AreaChosen, preview, [shown](int area) { shown->ChooseArea(area); });
    return {preview, [preview, shown] { preview->SetProtocol(shown->Get(), shown->GetArea()); }};
}

void AddProtocol(TConfigPage& page, THangingProtocolConfig& config)
{
    // The callbacks of the editors share this object, which therefore lives as long as the last of
    // them.
    const auto shown = std::make_shared<ShownProtocol>(page, config);

    page.AddField(text::ModalityOfProtocol, MakeModalityBox(shown));
    page.AddWide(MakeCheckBox(Text(text::UseAHangingProtocol),
        {[shown] { return shown->Get().has_value(); }, [shown](bool active) { shown->Activate(active); }}));
    page.AddField(text::SeriesGridOfProtocol,
        EnabledWithProtocol(shown,
            MakeGridFields(SeriesSide(shown, &THPProtocol::seriesAreaColumns),
                SeriesSide(shown, &THPProtocol::seriesAreaRows), ISeriesGrid::kMostColumns)));
    page.AddField(text::ImageTilesOfProtocol,
        EnabledWithProtocol(shown,
            MakeGridFields(ImageSide(shown, &THPProtocol::Grid::columns),
                ImageSide(shown, &THPProtocol::Grid::rows), kMostImages)));
    // The box states the opposite of IsPerArea, so the value is negated both in reading and in
    // writing.
    page.AddWide(EnabledWithProtocol(shown,
        MakeCheckBox(Text(text::SameForAllSeries),
            {[shown] { return !shown->IsPerArea(); }, [shown](bool same) { shown->SetPerArea(!same); }})));
    page.AddField(text::LayoutPreview, MakePreview(shown));
}

}

// The page consists of a single line, whose function adds all editors, because they depend on the
// same ShownProtocol.
PageRow HangingProtocolPage()
{
    return {.name = "HangingProtocolConfigForm",
        .title = text::HangingProtocols,
        .make = EditCopy<THangingProtocolConfig>(HangingProtocolConfig, {{AddProtocol}})};
}
