#include "frame/config/viewer/ColorFontConfig.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/config/viewer/InstitutionConfig.h"
#include "frame/config/viewer/MagnifierConfig.h"
#include "frame/config/viewer/MouseConfig.h"
#include "frame/config/viewer/PatientListConfig.h"
#include "frame/config/viewer/PicIndexConfig.h"
#include "frame/config/viewer/ScoutConfig.h"
#include "frame/pages/PageLines.h"
#include "frame/pages/RegisterPages.h"
#include "frame/pages/TableEditor.h"

#include <QPainter>

namespace {

const FieldOptions<int> kWindowScale{
    .range = Clamp(80, 150), .step = 5, .unit = QStringLiteral("%")}; // others of a file stay
const FieldOptions<QString> kCaptionSuffix{.maxLength = 45};

// Seen on dark and on light lists.
QIcon LineIcon(int width, Qt::PenStyle style)
{
    QPixmap picture(96, 20);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setPen(QPen(Qt::gray, width, style, Qt::FlatCap));
    painter.drawLine(4, picture.height() / 2, picture.width() - 4, picture.height() / 2);
    return picture;
}

// As wide as they are drawn: half of what is stored.
std::vector<Choice<int>> FrameWidths()
{
    std::vector<Choice<int>> widths;
    for (int width = 2; width <= 20; width += 2)
        widths.push_back({QString::number(width / 2), width, LineIcon(width / 2, Qt::SolidLine)});
    return widths;
}

std::vector<Choice<Qt::PenStyle>> LineStyles()
{
    std::vector<Choice<Qt::PenStyle>> styles;
    for (const Qt::PenStyle style :
        {Qt::SolidLine, Qt::DashLine, Qt::DotLine, Qt::DashDotLine, Qt::DashDotDotLine})
        styles.push_back({{}, style, LineIcon(2, style)});
    return styles;
}

QString TimesText(const double& factor)
{
    return QStringLiteral("x ") + QLocale().toString(factor, 'f', 2);
}

std::vector<Choice<double>> TextScales()
{
    std::vector<Choice<double>> scales;
    for (const double scale : {0.6, 0.8, 1.0, 1.2, 1.4, 1.6, 1.8, 2.0, 2.5, 3.0, 3.5, 4.0, 4.5, 5.0})
        scales.push_back({TimesText(scale), scale});
    return scales;
}

std::vector<Choice<double>> ZoomFactors()
{
    std::vector<Choice<double>> factors;
    for (const double factor : {1.5, 2.0, 2.5, 3.0, 4.0, 8.0})
        factors.push_back({DisplayText(factor), factor});
    return factors;
}

// One choice for both sides. Those of a file may differ.
void AddMagnifierSize(TConfigPage& page, TMagnifierConfig& config)
{
    const auto name = [](const QSize& size) {
        return QStringLiteral("%1x%2 px").arg(size.width()).arg(size.height());
    };
    const auto current = [&config] { return QSize(config.Width, config.Height); };
    NamedPlaces places;
    const std::vector<int> sizes = {100, 150, 200, 250, 300};
    for (const int size : sizes)
        places.names.emplace_back(name({size, size}), QIcon());
    places.current = [sizes, current] {
        const auto found =
            std::ranges::find_if(sizes, [&](int size) { return current() == QSize(size, size); });
        return found == sizes.end() ? -1 : static_cast<int>(found - sizes.begin());
    };
    places.otherName = [name, current] { return name(current()); };
    places.choose = [sizes, &config](int place) {
        config.Width = sizes[place];
        config.Height = sizes[place];
    };
    page.AddField(13378, MakeChoice(places));
}

std::vector<Choice<MouseTool>> MouseTools(bool with3D)
{
    std::vector<Choice<MouseTool>> tools = {{QStringLiteral("#1052"), MouseTool::Zoom},
        {QStringLiteral("#7584"), MouseTool::Pan}, {QStringLiteral("#7522"), MouseTool::WindowLevel}};
    if (with3D)
        tools.push_back({QStringLiteral("#10662"), MouseTool::Cursor3D});
    return tools;
}

int MouseHint(const TMouseConfig& config)
{
    if (config.Right == MouseTool::Cursor3D)
        return 10663;
    return config.Middle == MouseTool::Cursor3D ? 10664 : 10661;
}

void AddMouseHints(TConfigPage& page, TMouseConfig& config)
{
    page.AddWide(MakeNote([&config] { return Translated(QStringLiteral("#%1").arg(MouseHint(config))); }));
}

void AddModalities(TConfigPage& page, TPatientListConfig& config)
{
    TableOptions<QString> options;
    options.columns = {{{.title = 1352, .maxLength = 16, .isUpperCase = true},
        [](const QString& modality) { return QVariant(modality); },
        [](QString& modality, const QVariant& text) {
            modality = text.toString();
            if (TPatientListConfig::IsAllModalities(modality))
                modality = TPatientListConfig::BuiltInModalities().first();
        }}};
    options.make = [] { return QString(); };
    options.isComplete = [](const QString& modality) { return !modality.isEmpty(); };
    const Binding<std::vector<QString>> binding{[&config] {
                                                    const QStringList list = config.Modalities;
                                                    return std::vector<QString>(list.begin(), list.end());
                                                },
        [&config](
            const std::vector<QString>& list) { config.Modalities = QStringList(list.begin(), list.end()); }};
    page.AddField(1352, MakeTable(std::make_unique<TListModel<QString>>(binding, options)));
}

void AddDateRanges(TConfigPage& page, TPatientListConfig& config)
{
    const QString all = Translated(QStringLiteral("#54"));
    TableOptions<TDateRange> options;
    options.columns = {
        {{.title = 13184, .maxLength = 40}, [](const TDateRange& range) { return QVariant(range.name); },
            [](TDateRange& range, const QVariant& text) { range.name = text.toString(); }},
        {{.title = 51304,
             .maxLength = 10,
             .suggestions = QStringList(all) + QStringLiteral("1 2 3 4 5 6 7 14 30 90 180 360").split(u' ')},
            [all](const TDateRange& range) {
                return range.IsUnlimited() ? QVariant(all) : QVariant(QString::number(range.durationDays));
            },
            [all](TDateRange& range, const QVariant& text) {
                const int days = text.toString() == all ? TDateRange::kUnlimited : text.toInt();
                if (days > 0)
                    range.durationDays = std::min(days, TDateRange::kUnlimited);
            }}};
    options.make = [] { return TDateRange(); };
    options.isComplete = [](const TDateRange& range) { return !range.name.isEmpty(); };
    page.AddField(7200, MakeTable(config.StudyDateRanges, options));
}

}

std::vector<PageRow> ViewerPages()
{
    using Color = TColorFontConfig;
    using Scout = TScoutConfig;
    using GUI = TGUIGeneralConfig;
    using Magnifier = TMagnifierConfig;
    using Mouse = TMouseConfig;
    using PicIndex = TPicIndexConfig;
    using PatientList = TPatientListConfig;
    using Institution = TInstitutionConfig;

    return {
        {.name = "ColorFontConfigForm",
            .title = 13100,
            .make = EditAtOnce<Color>(ColorFontConfig,
                {
                    {13102},
                    {13106, &Color::FocusColor},
                    {13108, &Color::FocusWidth, {.choices = FrameWidths()}},
                    {13110, &Color::FocusStyle, {.choices = LineStyles()}},
                    {13104},
                    {13106, &Color::SelectedColor},
                    {13108, &Color::SelectedWidth, {.choices = FrameWidths()}},
                    {13110, &Color::SelectedStyle, {.choices = LineStyles()}},
                    {10172},
                    {13106, &Color::AnnotationColor},
                    {13112, &Color::AnnotationScale, {.choices = TextScales(), .name = TimesText}},
                })},
        {.name = "ScoutConfigForm",
            .title = 13160,
            .make = EditAtOnce<Scout>(ScoutConfig,
                {
                    {13118},
                    {13132, &Scout::ScoutMode,
                        {.choices = {{"#13134", ScoutLines::None}, {"#13136", ScoutLines::InFirstSeries},
                             {"#13138", ScoutLines::InAllSeries}}}},
                    {13140, &Scout::OnlySlicesOfFocusedSerie,
                        {.choices = {{"#13142", false}, {"#13144", true}}}},
                    {13146, &Scout::ShowSeriesNo},
                    {13148, &Scout::ShowImageNo},
                    {13150, &Scout::DrawShadow},
                    {13106},
                    {13152, &Scout::FocusedLineColor},
                    {13154, &Scout::LineColor},
                    {13156, &Scout::PrintLineColor},
                    {13158, &Scout::LineLabelColor},
                })},
        {.name = "GUIGeneralConfigForm",
            .title = 13232,
            .make = EditAtOnce<GUI>(GUIConfig,
                {
                    {12040},
                    {13234, &GUI::MixPatientMode},
                    {13238, &GUI::LoadUserMoveZoom},
                    {13240, &GUI::LoadUserWindowLevel},
                    {13242, &GUI::LoadUserMeasurements},
                    {10080, &GUI::XAAlwaysAsOwnSerie},
                    {10083, &GUI::USAlwaysAsOwnSerie},
                    {10087, &GUI::RFAlwaysAsOwnSerie},
                    {13252},
                    {13244, &GUI::ScrollSynchronized},
                    {13246, &GUI::SyncBySlicePosition},
                    {13248, &GUI::StacksOnly},
                    {13250, &GUI::ParallelSeriesOnly},
                    {10081, &GUI::EnableMammoSync},
                    {10082, &GUI::MammoBaseLayout, {.choices = {{"2x2", 0}, {"1x4", 1}}}},
                    {10088},
                    {10086, &GUI::ScalingFactor, kWindowScale},
                    {10084, &GUI::UseLargeIcons},
                })},
        {.name = "MagnifierConfigForm",
            .title = 13260,
            .make = EditAtOnce<Magnifier>(MagnifierConfig,
                {
                    {AddMagnifierSize},
                    {13380, &Magnifier::Quality,
                        {.choices = {{"NearestNeighbour", Interpolation::Nearest},
                             {"Bilinear", Interpolation::Bilinear}, {"Bicubic", Interpolation::Bicubic}}}},
                    {13382, &Magnifier::Zoom, {.choices = ZoomFactors()}},
                })},
        {.name = "MouseConfigForm",
            .title = 7300,
            .make = EditAtOnce<Mouse>(MouseConfig,
                {
                    {[](TConfigPage& page, Mouse&) {
                        page.AddWide(MakeNote([] { return Translated(QStringLiteral("#10660")); }));
                    }},
                    {7285, &Mouse::Left, {.choices = MouseTools(false)}},
                    {7290, &Mouse::Middle, {.choices = MouseTools(true)}},
                    {7295, &Mouse::Right, {.choices = MouseTools(true)}},
                    {AddMouseHints},
                })},
        {.name = "PicIndexConfigForm",
            .title = 7540,
            .make = EditAtOnce<PicIndex>(PicIndexConfig,
                {
                    {13172, &PicIndex::Infos},
                    {13174, &PicIndex::Hints},
                    {13176, &PicIndex::InfoFont},
                    {13179, &PicIndex::FieldForStudySeperator,
                        {.choices = {{"#7200", 0}, {"#10004", 1}, {"#10008", 2}}}},
                })},
        {.name = "PatientListConfigForm",
            .title = 1304,
            .make = EditCopy<PatientList>(PatientListConfig,
                {
                    {13120, &PatientList::CloseAfterLoad},
                    {13122, &PatientList::LoadByDblClick},
                    {13124, &PatientList::ClearBeforeLoad},
                    {AddModalities},
                    {AddDateRanges},
                })},
        {.name = "InstitutionConfigForm",
            .title = 13254,
            .make = EditCopy<Institution>(InstitutionConfig,
                {
                    {12040},
                    {13184, &Institution::Name},
                    {10034, &Institution::Address},
                    {13538, &Institution::CaptionSuffix, kCaptionSuffix},
                })},
    };
}
