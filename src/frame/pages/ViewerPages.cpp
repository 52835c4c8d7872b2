/*
 * Builds the table of settings pages for the viewer. ViewerPages() returns one row for each page,
 * and a row ties texts to members of one config object, with choices or limits where they are
 * needed. The helpers before it either prepare lists of choices or add something to a page that a
 * single member can't describe: a combined size, a mouse button, a note or a table. Their lambdas
 * refer to the config instead of copying it, so the config must outlive the controls that call
 * them.
 */
#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"
#include "frame/actions/PluginManager.h"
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
    .range = Clamp(80, 150), .step = 5, .unit = QStringLiteral("%")}; // values beyond it in a file stay
const FieldOptions<QString> kCaptionSuffix{.maxLength = 45};

// A picture of the line, for dark and for light lists.
QIcon LineIcon(int width, Qt::PenStyle style)
{
    QPixmap picture(96, 20);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    // Gray stands out from a dark and from a light background, and the rest of the picture stays
    // transparent. Flat caps end each dash at its own length; Qt's default square caps would
    // lengthen the dashes and narrow the gaps.
    painter.setPen(QPen(Qt::gray, width, style, Qt::FlatCap));
    painter.drawLine(4, picture.height() / 2, picture.width() - 4, picture.height() / 2);
    return picture;
}

// Half of a frame's stored width can be seen: the choices name that half.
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
    // Two decimals are always written, with the decimal sign of the default locale: 1.2 becomes "x
    // 1.20", or "x 1,20" where a comma is usual. The page also passes this function as the name
    // option of the text size, so values outside the list can be written in the same way as the
    // choices.
    return QStringLiteral("x ") + QLocale().toString(factor, 'f', 2);
}

std::vector<Choice<double>> TextScales()
{
    std::vector<Choice<double>> scales;
    // The steps grow from 0.2 to 0.5 above 2.0, which keeps the list short at the large sizes.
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

// Width and height of the glass are one choice. In a file they may differ.
void AddMagnifierSize(TConfigPage& page, TMagnifierConfig& config)
{
    const auto name = [](const QSize& size) {
        return QStringLiteral("%1x%2 px").arg(size.width()).arg(size.height());
    };
    // Reads the config anew at each call, so the functions below that use it see the present size
    // and not the one from when the page was built.
    const auto current = [&config] { return QSize(config.Width, config.Height); };
    NamedPlaces places;
    const std::vector<int> sizes = {100, 150, 200, 250, 300};
    for (const int size : sizes)
        places.names.emplace_back(name({size, size}), QIcon());
    // Gives the place in the list, or -1 if the size isn't one of the squares. 200x200 gives 2;
    // 200x150 gives -1, and otherName then supplies "200x150 px".
    places.current = [sizes, current] {
        const auto found =
            std::ranges::find_if(sizes, [&](int size) { return current() == QSize(size, size); });
        return found == sizes.end() ? -1 : static_cast<int>(found - sizes.begin());
    };
    places.otherName = [name, current] { return name(current()); };
    // The place counts in the same order as the names above, since both come from sizes. Place 3
    // sets width and height to 250, so a choice always makes the glass square, even if the file
    // had two different values.
    places.choose = [sizes, &config](int place) {
        config.Width = sizes[place];
        config.Height = sizes[place];
    };
    page.AddField(text::MagnifierSize, MakeChoice(places));
}

PageLine<TMouseConfig> MouseButton(text::Number label, Qt::MouseButton button)
{
    // The work waits until the page is built: the tools are asked for at that time, not when the
    // table of pages is put together. The label and the button are copied into the lambda because
    // the call to MouseButton is over by then.
    return {[=](TConfigPage& page, TMouseConfig& config) {
        const auto manager = GetPluginManager();
        FieldOptions<QString> options;
        for (const MouseTool& tool : manager->GetMouseTools())
            if (tool.isForLeftButton || button != Qt::LeftButton)
                options.choices.push_back({Text(tool.caption), tool.name});
        // The manager decides which tool the button has under this config, so the shown tool comes
        // from its answer and not directly from the stored name. If it finds none, the value is an
        // empty string.
        const auto current = [=, &config]() -> QString {
            const MouseTool* tool = manager->FindMouseTool(button, config);
            return tool ? tool->name : QLatin1String();
        };
        const auto choose = [=, &config](const QString& name) { config.ValueOf(button) = name; };
        page.AddField(label, MakeChoice(Binding<QString>{current, choose}, options));
    }};
}

text::Number MouseHint(const TMouseConfig& config)
{
    if (config.Right.Get() == mousetool::Cursor3D)
        return text::Cursor3DHint;
    return config.Middle.Get() == mousetool::Cursor3D ? text::MiddleButtonToolHint
                                                      : text::RightButtonToolHint;
}

void AddMouseHints(TConfigPage& page, TMouseConfig& config)
{
    // The note gets a function instead of a finished text, so the hint is worked out from the
    // buttons' settings at the time of the call.
    page.AddWide(MakeNote([&config] { return Text(MouseHint(config)); }));
}

void AddModalities(TConfigPage& page, TPatientListConfig& config)
{
    TableOptions<QString> options;
    options.columns = {{{.title = text::ModalityCode, .maxLength = 16, .isUpperCase = true},
        [](const QString& modality) { return QVariant(modality); },
        [](QString& modality, const QVariant& text) {
            modality = text.toString();
            // Typing a text that stands for all modalities into a row stores the first built-in
            // modality instead. As rows with that meaning can't be edited, such a text would
            // otherwise lock the row as soon as it was entered.
            if (TPatientListConfig::IsAllModalities(modality))
                modality = TPatientListConfig::BuiltInModalities().first();
        }}};
    // A new row starts empty and counts as incomplete until it has a code.
    options.make = [] { return QString(); };
    options.isComplete = [](const QString& modality) { return !modality.isEmpty(); };
    // Without this row the patient list can't show them all.
    options.isEditable = [](const QString& modality, int) {
        return !TPatientListConfig::IsAllModalities(modality);
    };
    // The table model works on a vector, the config holds a QStringList. The binding converts in
    // both directions, and writing replaces the whole list.
    const Binding<std::vector<QString>> binding{[&config] {
                                                    const QStringList list = config.Modalities;
                                                    return std::vector<QString>(list.begin(), list.end());
                                                },
        [&config](
            const std::vector<QString>& list) { config.Modalities = QStringList(list.begin(), list.end()); }};
    page.AddField(text::ModalityCode, MakeTable(std::make_unique<TListModel<QString>>(binding, options)));
}

void AddDateRanges(TConfigPage& page, TPatientListConfig& config)
{
    // The reading and the writing function of the days column both hold a copy of this one text,
    // so the word that is shown for an unlimited range is also the word that is understood when it
    // is typed.
    const QString all = Text(text::All);
    TableOptions<TDateRange> options;
    options.columns = {
        {{.title = text::Name, .maxLength = 40}, [](const TDateRange& range) { return QVariant(range.name); },
            [](TDateRange& range, const QVariant& text) { range.name = text.toString(); }},
        {{.title = text::DaysUntilToday,
             .maxLength = 10,
             .suggestions = QStringList(all) + QStringLiteral("1 2 3 4 5 6 7 14 30 90 180 360").split(u' ')},
            [all](const TDateRange& range) {
                return range.IsUnlimited() ? QVariant(all) : QVariant(QString::number(range.durationDays));
            },
            [all](TDateRange& range, const QVariant& text) {
                // The word for all is accepted in any case and means kUnlimited. Other texts are
                // read as a number: "30" gives 30 days, while "abc" gives 0 and so leaves the
                // range as it was, like a negative number does. Numbers above kUnlimited are cut
                // to it.
                const bool isAll = text.toString().compare(all, Qt::CaseInsensitive) == 0;
                const int days = isAll ? TDateRange::kUnlimited : text.toInt();
                if (days > 0)
                    range.durationDays = std::min(days, TDateRange::kUnlimited);
            }}};
    options.make = [] { return TDateRange(); };
    // Only the name decides here: the days always have a value, because the column above refuses
    // what isn't a positive number.
    options.isComplete = [](const TDateRange& range) { return !range.name.isEmpty(); };
    page.AddField(text::StudyDate, MakeTable(config.StudyDateRanges, options));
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

    // An entry with a text alone has no member behind it and serves as a heading; an entry with a
    // function lets that function add to the page. Texts of choices are looked up while this table
    // is built, whereas the notes look theirs up when their function is called. Each choice pairs
    // a text with the value to store, so choices can be reordered freely, but their values must
    // stay as they are for existing files to keep their meaning.
    return {
        {.name = "ColorFontConfigForm",
            .title = text::ColoursAndFrames,
            .make = EditAtOnce<Color>(ColorFontConfig,
                {
                    {text::ActiveView},
                    {text::ColourSetting, &Color::FocusColor},
                    {text::WidthSetting, &Color::FocusWidth, {.choices = FrameWidths()}},
                    {text::LineStyle, &Color::FocusStyle, {.choices = LineStyles()}},
                    {text::SelectedViews},
                    {text::ColourSetting, &Color::SelectedColor},
                    {text::WidthSetting, &Color::SelectedWidth, {.choices = FrameWidths()}},
                    {text::LineStyle, &Color::SelectedStyle, {.choices = LineStyles()}},
                    {text::Annotations},
                    {text::ColourSetting, &Color::AnnotationColor},
                    {text::TextSizeOnPrints, &Color::AnnotationScale,
                        {.choices = TextScales(), .name = TimesText}},
                })},
        {.name = "ScoutConfigForm",
            .title = text::ScoutLines,
            .make = EditAtOnce<Scout>(ScoutConfig,
                {
                    {text::Behaviour},
                    {text::ShowScoutLines, &Scout::ScoutMode,
                        {.choices = {{Text(text::Nowhere), ScoutLines::None},
                             {Text(text::InTheFirstSeries), ScoutLines::InFirstSeries},
                             {Text(text::InAllSeries), ScoutLines::InAllSeries}}}},
                    {text::LinesOf, &Scout::OnlySlicesOfFocusedSerie,
                        {.choices = {{Text(text::AllSeries), false}, {Text(text::TheActiveSeries), true}}}},
                    {text::ShowTheSeriesNumber, &Scout::ShowSeriesNo},
                    {text::ShowTheImageNumber, &Scout::ShowImageNo},
                    {text::DrawAShadow, &Scout::DrawShadow},
                    {text::ColourSetting},
                    {text::ActiveSlice, &Scout::FocusedLineColor},
                    {text::Lines, &Scout::LineColor},
                    {text::LinesWhenPrinted, &Scout::PrintLineColor},
                    {text::Texts, &Scout::LineLabelColor},
                })},
        {.name = "GUIGeneralConfigForm",
            .title = text::DisplayHeading,
            .make = EditAtOnce<GUI>(GUIConfig,
                {
                    {text::General},
                    {text::PatientsSideBySide, &GUI::MixPatientMode},
                    {text::LoadZoom, &GUI::LoadUserMoveZoom},
                    {text::LoadWindowLevel, &GUI::LoadUserWindowLevel},
                    {text::LoadMeasurements, &GUI::LoadUserMeasurements},
                    {text::SplitAngiographyRuns, &GUI::XAAlwaysAsOwnSerie},
                    {text::SplitUltrasoundRuns, &GUI::USAlwaysAsOwnSerie},
                    {text::SplitFluoroscopyRuns, &GUI::RFAlwaysAsOwnSerie},
                    {text::Scrolling},
                    {text::ScrollTogether, &GUI::ScrollSynchronized},
                    {text::ScrollBySlicePosition, &GUI::SyncBySlicePosition},
                    {text::StacksOnly, &GUI::StacksOnly},
                    {text::ParallelSeriesOnly, &GUI::ParallelSeriesOnly},
                    {text::Mammography},
                    {text::OneWindowForMammograms, &GUI::EnableMammoSync},
                    {text::LayoutOfMammograms, &GUI::MammoBaseLayout, {.choices = {{"2x2", 0}, {"1x4", 1}}}},
                    {text::SizeHeading},
                    {text::SizeOfTheWindows, &GUI::ScalingFactor, kWindowScale},
                    {text::LargeButtons, &GUI::UseLargeIcons},
                })},
        {.name = "MagnifierConfigForm",
            .title = text::Magnifier,
            .make = EditAtOnce<Magnifier>(MagnifierConfig,
                {
                    {AddMagnifierSize},
                    {text::InterpolationQuality, &Magnifier::Quality,
                        {.choices = {{Text(text::SharpPixels), Interpolation::Nearest},
                             {Text(text::SmoothPixels), Interpolation::Bilinear},
                             {Text(text::SmoothestPixels), Interpolation::Bicubic}}}},
                    {text::ZoomFactor, &Magnifier::Zoom, {.choices = ZoomFactors()}},
                })},
        {.name = "MouseConfigForm",
            .title = text::Mouse,
            .make = EditAtOnce<Mouse>(MouseConfig,
                {
                    {[](TConfigPage& page, Mouse&) {
                        // The config parameter has no name because this text doesn't depend on any
                        // setting. It is there since all functions in such a list are called with
                        // the page and the config.
                        page.AddWide(MakeNote([] { return Text(text::MouseButtonsHint); }));
                    }},
                    {MouseButton(text::LeftButton, Qt::LeftButton)},
                    {MouseButton(text::MiddleButton, Qt::MiddleButton)},
                    {MouseButton(text::RightButton, Qt::RightButton)},
                    {AddMouseHints},
                })},
        {.name = "PicIndexConfigForm",
            .title = text::Thumbnails,
            .make = EditAtOnce<PicIndex>(PicIndexConfig,
                {
                    {text::LinesBelowThePicture, &PicIndex::Infos},
                    {text::LinesOfTheHint, &PicIndex::Hints},
                    {[](TConfigPage& page, PicIndex&) {
                        // Placed after the two fields for lines, as the note belongs to both of
                        // them.
                        page.AddWide(MakeNote([] { return Text(text::ValuesInLines); }));
                    }},
                    {text::InfoFont, &PicIndex::InfoFont},
                    {text::HeadingOfAStudy, &PicIndex::FieldForStudySeperator,
                        {.choices = {{Text(text::StudyDate), 0}, {Text(text::StudyID), 1},
                             {Text(text::AccessionNumber), 2}}}},
                })},
        {.name = "PatientListConfigForm",
            .title = text::PatientList,
            .make = EditCopy<PatientList>(PatientListConfig,
                {
                    {text::CloseWindowAfterLoading, &PatientList::CloseAfterLoad},
                    {text::LoadByDoubleClick, &PatientList::LoadByDblClick},
                    {text::CloseLoadedBeforeLoading, &PatientList::ClearBeforeLoad},
                    {AddModalities},
                    {AddDateRanges},
                })},
        {.name = "InstitutionConfigForm",
            .title = text::Institution,
            .make = EditCopy<Institution>(InstitutionConfig,
                {
                    {text::General},
                    {text::Name, &Institution::Name},
                    {text::Address, &Institution::Address},
                    {text::TextBehindTheCaption, &Institution::CaptionSuffix, kCaptionSuffix},
                })},
    };
}
