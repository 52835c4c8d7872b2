#include "viewer/cutter/CutterTool.h"

#include "data/container/PatientTree.h"
#include "data/container/SeriesConnection.h"
#include "data/items/DicomItems.h"
#include "data/items/UnsavedScans.h"
#include "filters/measurements/MeasurementCommands.h"
#include "filters/measurements/MeasurementSetting.h"
#include "filters/measurements/Shutter.h"
#include "filters/measurements/SideMarker.h"
#include "filters/transform/TransformationSetting.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "foundation/dicom/DicomUID.h"
#include "foundation/identity/DicomIdfrs.h"
#include "foundation/texts/Texts.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataContainer.h"
#include "interfaces/MadePicture.h"
#include "platform/DataFolder.h"
#include "platform/Exception.h"
#include "viewer/ViewerTexts.h"
#include "viewer/cutter/ImageCutter.h"
#include "viewer/cutter/ImageSelectionDialog.h"

#include <QDir>

namespace {

// Dragged open like a shutter, but never on an image.
constexpr GraphicKind kCutter{
    .className = "TRectangularCutter", .points = 2, .draw = DrawRectangle, .rectangle = "Cutter"};

using Settings = std::vector<std::shared_ptr<IFilterSetting>>;

// What the user did to the image, for the next view. What belongs to places on it stays behind.
Settings CopySettings(const IViewItem& view)
{
    Settings copies;
    for (const auto& setting : view.GetFilterSettings().GetSettings())
        if (dynamic_cast<const IDataReadWrite*>(setting.get())
            && setting->GetFilter().GetFilterID() != filterid::Measurements)
            copies.push_back(setting->Clone());
    return copies;
}

// The cut takes over what is drawn within it. A side letter from elsewhere may be that of the other hand.
void TakeDrawings(IViewItem& cut, const IViewItem& scan, const QRectF& part)
{
    const auto from = FindMeasurements(scan);
    const auto to = FindMeasurements(cut);
    if (!from || !to)
        return;
    MeasurementValues drawn = from->GetValues();
    drawn.selected.reset();
    drawn.draft.reset();
    std::erase_if(drawn.graphics, [&](const Graphic& graphic) {
        const auto points =
            graphic.points.empty() && graphic.label ? std::vector{*graphic.label} : graphic.points;
        return !std::ranges::all_of(points, [&](QPointF point) { return part.contains(point); });
    });
    GraphicContext context = MakeGraphicContext(cut, drawn.calibration);
    context.transform = scan.GetTransformInfo(); // the cut is turned as the scan, but not rendered yet
    for (Graphic& graphic : drawn.graphics) {
        for (QPointF& point : graphic.points)
            point -= part.topLeft();
        if (graphic.label)
            *graphic.label -= part.topLeft();
        if (graphic.kind == SideMarkerKind())
            KeepSideMarkerInside(context, graphic);
    }
    EditValues(*to, nullptr, [&](MeasurementValues& values) { values = drawn; });
}

// The whole cut is shown, in its own window.
void UseSettings(IViewItem& view, const Settings& copies)
{
    for (const auto& copy : copies) {
        const auto own = view.FindFilterSetting(copy->GetFilter().GetFilterID());
        if (const auto place = std::dynamic_pointer_cast<TLTransformationFS>(own)) {
            const auto source = std::dynamic_pointer_cast<TLTransformationFS>(copy)->GetValues();
            EditValues(*place, nullptr,
                [&](TransformationValues& values) { values.orientation = source.orientation; });
        } else if (const auto window = std::dynamic_pointer_cast<TWindowLevelFS>(own)) {
            const auto source = std::dynamic_pointer_cast<TWindowLevelFS>(copy)->GetValues();
            EditValues(*window, nullptr, [&](WindowLevelValues& values) {
                static_cast<ChosenCurve&>(values) = source;
                values.inverse = source.inverse;
                values.dynamic = source.dynamic;
                values.colourShift = source.colourShift;
            });
        } else if (own) {
            view.GetFilterSettings().PutSetting(copy);
        }
    }
}

IDataContainer2& Container()
{
    return *RequireService<IDataContainer2>("IDataContainer2");
}

// Raises when it didn't come into the study.
std::shared_ptr<TInstance> Load(const QString& fileName, const CutImage& cut, DataItemOption option)
{
    Container().GetDataLoader().LoadNow({.fileName = fileName, .options = option});
    TDicomIdfrs identifiers;
    identifiers.SetSOPInstanceUID(cut.sopInstanceUID);
    const auto instance = Container().FindInstance(identifiers);
    if (!instance)
        throw Exception(Text(text::CutOutNotOpened));
    return instance;
}

void Show(const TInstance& instance, ISeriesArea* area, const Settings& settings)
{
    const auto series = instance.GetSeries();
    auto connection = series->GetConnection();
    if (area && (!connection || connection->GetSeriesArea() != area))
        connection = series->Connect(area);
    if (!connection || !connection->GetSeriesArea())
        return;
    const auto views = connection->GetSeriesArea()->GetViews();
    if (views.empty())
        return;
    UseSettings(*views.front(), settings);
    connection->GetSeriesArea()->ShowView(0);
}

// A scan comes back after a kill, and so does the cut that may have taken its place. What a killed program
// leaves of others goes at a later start.
QString NewFileFor(const IDataItem& source)
{
    if (const QString database = DatabaseOfScan(source.GetFileName()); !database.isEmpty())
        return NewUnsavedScan(database, OriginOfScan(source.GetFileName()));
    const QString folder = DataPath(kTempFolder);
    QDir().mkpath(folder);
    return folder + u'/' + NewDicomUID() + QStringLiteral(".~dcm");
}

// Whether the cut may take the place of its source, which only a scan allows that isn't stored yet.
bool MayReplace(const IDataItem& item)
{
    return !item.GetLoaded() && item.GetOptions().testFlag(DataItemOption::Scanned);
}

}

std::vector<Command> CutterCommands()
{
    const auto cut = [](const std::shared_ptr<IViewItem>& view, const Graphic& rectangle) {
        CutOut(view, QRectF(rectangle.points[0], rectangle.points[1]).normalized());
    };
    return {{.guid = "{5EC293DD-9178-488C-BAB2-BEECD013D346}",
        .name = "actRetangleCutter",
        .category = "Cutter",
        .caption = text::CutOutARectangle,
        .icon = "edit-cut",
        .needs = CommandNeeds::Image,
        .run = [cut](const CommandContext&) { PickMeasuringTool(&kCutter, {}, cut); },
        .isChecked = [](const CommandContext&) { return HasMeasuringTool(&kCutter); }}};
}

void CutOut(const std::shared_ptr<IViewItem>& view, const QRectF& drawn)
{
    const auto image = view->GetImageItem();
    const QRect rounded(QPoint(RoundHalfEven(drawn.left()), RoundHalfEven(drawn.top())),
        QPoint(RoundHalfEven(drawn.right()) - 1, RoundHalfEven(drawn.bottom()) - 1));
    if (!image || rounded.isEmpty())
        return;
    const QRect part = PartToCut(rounded, {image->GetWidth(), image->GetHeight()});
    const QString fileName = NewFileFor(*image);
    const bool isMade =
        Supports<IMadePicture>(image) != nullptr; // a made picture has no file; its tile moves with others
    const bool isShown = image->GetLoaded() || isMade;
    const CutImage cut =
        isShown ? CutShownFrame(*view, part, fileName) : CutStoredImage(*image, part, fileName);
    const FileInUse file(fileName); // else it would be deleted with the item that the dialog shows
    const bool replaces = MayReplace(*image);
    if (replaces && ChooseImage(view, fileName) != ChosenImage::Cut)
        return;

    const Settings settings = CopySettings(*view);
    ISeriesArea* const area = isMade ? nullptr : view->GetOwner();
    const auto instance =
        Load(fileName, cut, isShown ? DataItemOption::TemporaryFile : DataItemOption::Scanned);
    Show(*instance, area, settings);
    if (!replaces)
        return;
    if (const auto shown = FindView(*instance)) {
        TakeDrawings(*shown, *view, part);
    } else if (const auto later = CreateViewItem(instance->GetDataItem())) { // a new scan has taken its place
        UseSettings(*later, settings);
        TakeDrawings(*later, *view, part);
        later->SaveState();
        later->InitDestroy();
    }
    Container().RemoveDataItem(image);
}
