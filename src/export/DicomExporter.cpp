#include "export/DicomExporter.h"

#include "data/codecs/FrameCodec.h"
#include "export/GreyPixels.h"
#include "export/TurnImage.h"
#include "filters/enhancement/ContextVisionFilter.h"
#include "filters/macros/FilterMakroFilter.h"
#include "filters/transform/TransformationSetting.h"
#include "filters/windowlevel/WindowLevelFilter.h"
#include "foundation/dicom/DicomUID.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/frames/FrameHeader.h"
#include "platform/Exception.h"
#include "platform/TempFile.h"
#include "viewer/views/StateFiles.h"
#include "viewer/views/ViewItemCloner.h"

#include <QFile>
#include <QSaveFile>
#include <QScopeGuard>

#include <numeric>

namespace {

constexpr int kSignedOffset = 32768;

constexpr DicomTag kFrameType = 0x00089007;
constexpr DicomTag kBodyPartExamined = 0x00180015;
constexpr DicomTag kManufacturer = 0x00080070;
constexpr DicomTag kSoftwareVersions = 0x00181020;
constexpr DicomTag kViewPosition = 0x00185101;
constexpr DicomTag kPixelPadding = 0x00280120;
constexpr DicomTag kPixelPaddingLimit = 0x00280121;
constexpr DicomTag kWindowExplanation = 0x00281055;
constexpr DicomTag kVoiLutFunction = 0x00281056;
constexpr DicomTag kLossyCompression = 0x00282110;
constexpr DicomTag kLossyCompressionRatio = 0x00282112;
constexpr DicomTag kLossyCompressionMethod = 0x00282114;
constexpr DicomTag kFrameVoiLut = 0x00289132;
constexpr DicomTag kPresentationLutShape = 0x20500020;
constexpr DicomTag kSharedFunctionalGroups = 0x52009229;
constexpr DicomTag kPerFrameFunctionalGroups = 0x52009230;

// What was true of the old pixels only: their extreme values, the icon, places of compressed frames,
// signatures.
constexpr DicomTag kOutdated[] = {0x00280104, 0x00280105, 0x00280106, 0x00280107, 0x00280108, 0x00280109,
    0x00280110, 0x00280111, 0x00880200, 0x4FFE0001, 0x7FE00001, 0x7FE00002, 0xFFFAFFFA};

const QLatin1String kMonochrome1("MONOCHROME1");
const QLatin1String kMonochrome2("MONOCHROME2");

template <class Setting> std::shared_ptr<Setting> FindSetting(const IViewItem& view, std::string_view filter)
{
    return std::dynamic_pointer_cast<Setting>(view.FindFilterSetting(filter));
}

// Window and curve as they are on screen.
WindowLevelValues GetShownWindow(const IViewItem& view)
{
    const auto setting = FindSetting<TWindowLevelFS>(view, filterid::WindowLevel);
    WindowLevelValues values = setting ? setting->GetValues() : WindowLevelValues();
    ShowMakroCurve(view, values);
    return values;
}

// One of the image's own tables is shown in place of window and curve.
bool IsTableShown(IImageItem& image, const WindowLevelValues& window)
{
    const TDataset* dataset = DatasetOf(&image);
    return dataset && ReadVoiLut(*dataset, window.voiLut, image.GetPixelDescription().isSigned);
}

// The screen shows more than the plain window.
bool IsCurveShown(const IViewItem& view)
{
    const WindowLevelValues window = GetShownWindow(view);
    const bool isBent = window.dynamic != 0 || !window.curve.IsStraight();
    return window.inverse || (isBent && !IsTableShown(*view.GetImageItem(), window));
}

// Those that the options name, and that work.
Enhancements FindEnhancements(const IViewItem& view, const DicomExportOptions& options)
{
    const int bitsStored = view.GetImageItem()->GetPixelDescription().bitsStored;
    Enhancements enhancements = view.GetFilterSettings().GetSettings();
    std::erase_if(enhancements, [&](const auto& setting) {
        const IFilter& filter = setting->GetFilter();
        if (filter.GetCategoryID() != filtercategory::Enhancement || !setting->GetActive()
            || !filter.GetEnabled())
            return true;
        const auto* preprocessing = dynamic_cast<const TContextVisionFilterSetting*>(setting.get());
        return preprocessing ? !options.includePreprocessingFilter
                || !ParameterFileFor(preprocessing->GetValues().parameterFile, bitsStored)
                             : !options.includeStandardFilter;
    });
    return enhancements;
}

Orientation ChooseOrientation(const IViewItem& view, const DicomExportOptions& options)
{
    if (!options.includeMirrorRotate)
        return {};
    if (options.applyCustomMirrorRotate)
        return options.customMirrorRotateState;
    const auto setting = FindSetting<TLTransformationFS>(view, filterid::Transformation);
    return setting ? setting->GetValues().orientation : Orientation();
}

// Why the view can't be exported at all; empty when it can.
QString FindObstacle(const IViewItem* view)
{
    const auto item = view ? view->GetDataItem() : nullptr;
    if (!view)
        return QStringLiteral("Source view item is not assigned.");
    if (!item)
        return QStringLiteral("Data item of source view item is not assigned.");
    const QString file = item->GetFileName();
    if (file.isEmpty())
        return QStringLiteral("No storage location defined for source view.");
    if (!QFile::exists(file))
        return QStringLiteral("File not found at defined storage location '%1'.").arg(file);
    if (!Supports<IImageItem>(item))
        return QStringLiteral("Data item of source view item is not a image.");
    if (!DatasetOf(item.get()))
        return QStringLiteral("Data item of source view item is not a dicom object.");
    return {};
}

QString FindRenderingObstacle(const IViewItem& view)
{
    const auto image = view.GetImageItem();
    const PixelDescription& pixels = image->GetPixelDescription();
    if (image->GetFrameCount() > 1)
        return QStringLiteral("Export of multiframe images is not supported.");
    if (!FindSetting<TLTransformationFS>(view, filterid::Transformation))
        return QStringLiteral("LTranformFilterSettings not found on source source view item.");
    if (pixels.bitsAllocated <= 8)
        return QStringLiteral("Source pixel data in 8 bit is not supported.");
    if (pixels.IsColour())
        return QStringLiteral("Source pixel data in colour is not supported.");
    return {};
}

void RaiseObstacle(const QString& obstacle)
{
    if (!obstacle.isEmpty())
        throw Exception(obstacle);
}

// The user's corrections; an empty one removes the element, but for two that stay empty.
void ApplyOverrides(IDataItem& item, TDataset& target)
{
    const auto* overrides = std::any_cast<std::shared_ptr<TDataset>>(&item.UserValue());
    if (!overrides || !*overrides)
        return;
    for (const auto& element : **overrides) {
        const DicomTag tag = element->GetTag();
        target.Put(element->Clone());
        if (!target.HasValue(tag) && tag != kBodyPartExamined && tag != kViewPosition)
            target.Remove(tag);
    }
}

std::unique_ptr<TDicomObject> LoadSource(IDataItem& item)
{
    auto object = std::make_unique<TDicomObject>();
    object->LoadFromFile(item.GetFileName());
    if (object->GetFrames().empty())
        throw Exception(QStringLiteral("The pixels of %1 can't be read. %2")
                            .arg(item.GetFileName(), object->GetReadError()));
    ApplyOverrides(item, object->Data());
    return object;
}

// Makes a copy of the source into what the view shows.
class ViewRenderer
{
public:
    ViewRenderer(IViewItem& view, TDicomObject& object, const DicomExportOptions& options)
        : m_view(view)
        , m_image(*view.GetImageItem())
        , m_object(object)
        , m_data(object.Data())
        , m_options(options)
        , m_frame(view.GetImageItem(), view.GetFrameIndex())
    {
    }

    void Render()
    {
        MarkAsDerived();
        KeepEmbeddedOverlays();
        const auto values = MakeValues();
        PutPixels(RenderGreyPixels(m_view, m_frame, FindEnhancements(m_view, m_options), values));
        TurnImage(m_data, ChooseOrientation(m_view, m_options));
    }

private:
    void MarkAsDerived()
    {
        for (TElement* type : {m_data.Find(tag::ImageType), FindFrameElement(m_data, 0, kFrameType)})
            if (type)
                type->SetAsString(QStringLiteral("DERIVED\\") + type->GetAsString().section(u'\\', 1));
        for (const DicomTag tag : kOutdated)
            m_data.Remove(tag);
        m_data.SetString(kManufacturer, QStringLiteral("KESTRIVO medical solutions"));
        m_data.SetString(kSoftwareVersions, GetDicomSoftwareVersion());
        MarkLossySource();
    }

    // Some programs only tell it by the transfer syntax, which is another one now.
    void MarkLossySource()
    {
        if (!IsLossySyntax(m_object.GetTransferSyntax()) || m_data.GetString(kLossyCompression) == u"01")
            return;
        const bool isJpeg = FindFrameCodec(m_object.GetTransferSyntax()) == FrameCodec::Jpeg;
        const double size = std::max<double>(m_object.ReadFrameBytes(0).size(), 1);
        m_data.SetString(kLossyCompression, QStringLiteral("01"));
        m_data.SetFloat(kLossyCompressionRatio, m_object.GetPixelDescription().FrameSize() / size);
        m_data.SetString(
            kLossyCompressionMethod, isJpeg ? QStringLiteral("ISO_10918_1") : QStringLiteral("ISO_15444_1"));
    }

    // Overlays may lie in bits of the pixels that the new ones don't have.
    void KeepEmbeddedOverlays()
    {
        for (DicomTag group = 0x60000000; group < 0x60200000; group += 0x00020000) {
            const bool isEmbedded = m_data.GetInt(group + 0x0100) == 16 && !m_data.HasValue(group + 0x3000);
            if (!isEmbedded)
                continue;
            const int bit = static_cast<int>(m_data.GetInt(group + 0x0102));
            const bool isWhole = m_data.GetInt(group + 0x0010) == m_image.GetHeight()
                && m_data.GetInt(group + 0x0011) == m_image.GetWidth() && bit >= 0 && bit < 16;
            if (!isWhole || m_object.IsCompressed()) {
                RemoveGroup(group);
                continue;
            }
            m_data.SetInt(group + 0x0100, 1);
            m_data.SetInt(group + 0x0102, 0);
            m_data.Put(
                TElement::CreateFromData(group + 0x3000, TakeBits(m_object.ReadFrameBytes(0), bit), VR::OW));
        }
    }

    static QByteArray TakeBits(const QByteArray& pixels, int bit)
    {
        const auto* words = reinterpret_cast<const std::uint16_t*>(pixels.constData());
        const qsizetype count = pixels.size() / 2;
        QByteArray bits((count + 15) / 16 * 2, '\0');
        for (qsizetype i = 0; i < count; ++i)
            if (words[i] >> bit & 1)
                bits[i / 8] = static_cast<char>(bits[i / 8] | 1 << i % 8);
        return bits;
    }

    void RemoveGroup(DicomTag group)
    {
        for (int i = m_data.GetCount() - 1; i >= 0; --i)
            if (TagGroup(m_data.GetElement(i).GetTag()) == TagGroup(group))
                m_data.Take(i);
    }

    // What the pixels can hold, as values of the buffer.
    PixelRange PossibleValues() const
    {
        const PixelDescription& pixels = m_image.GetPixelDescription();
        const int count = 1 << pixels.bitsStored;
        const int lowest = pixels.isSigned ? kSignedOffset - count / 2 : 0;
        return {lowest, lowest + count - 1};
    }

    // The stored value for each value of the buffer.
    std::vector<std::uint16_t> MakeValues()
    {
        const PixelRange possible = PossibleValues();
        const int offset = m_image.GetPixelDescription().isSigned ? kSignedOffset : 0;
        std::vector<std::uint16_t> values(65536);
        std::iota(values.begin(), values.end(), 0);
        if (m_options.includeStandardFilter)
            ApplyWindow(values, possible);
        for (std::uint16_t& value : values)
            value = static_cast<std::uint16_t>(
                std::clamp<int>(value, possible.minimum, possible.maximum) - offset);

        if (const auto padding = ReadPadding(m_data)) {
            const auto put = [&](DicomTag tag, int stored) {
                const std::uint16_t value = values[std::clamp(stored + offset, 0, 65535)];
                if (m_data.HasValue(tag))
                    m_data.Find(tag)->SetRawData({reinterpret_cast<const char*>(&value), sizeof value});
            };
            put(kPixelPadding, padding->minimum);
            put(kPixelPaddingLimit, padding->maximum);
        }
        return values;
    }

    // The curve goes into the values, the window into the header.
    void ApplyWindow(std::vector<std::uint16_t>& values, PixelRange possible)
    {
        if (GetShownWindow(m_view).window <= 0) // the view was never on screen
            GetWindowLevelFilter()->AutoWindow(m_view, SettingScope::View);
        const WindowLevelValues shown = GetShownWindow(m_view);
        if (shown.inverse)
            ExchangeBlackAndWhite();
        if (shown.window <= 0 || IsTableShown(m_image, shown))
            return;
        StraightenedValues straight =
            StraightenCurve({.window = shown.window,
                                .level = shown.level,
                                .rescale = m_image.GetFrameFacts(0).rescale,
                                .isSigned = m_image.GetPixelDescription().isSigned,
                                .inverted = m_data.GetString(tag::PhotometricInterpretation) == kMonochrome1,
                                .curve = shown.curve,
                                .dynamic = shown.dynamic},
                possible);
        values = std::move(straight.values);
        PutWindow(straight.window);
    }

    void ExchangeBlackAndWhite()
    {
        const bool isMonochrome1 = m_data.GetString(tag::PhotometricInterpretation) == kMonochrome1;
        m_data.SetString(tag::PhotometricInterpretation, isMonochrome1 ? kMonochrome2 : kMonochrome1);
        if (m_data.HasValue(kPresentationLutShape))
            m_data.SetString(kPresentationLutShape,
                isMonochrome1 ? QStringLiteral("IDENTITY") : QStringLiteral("INVERSE"));
    }

    // Tables, other windows and curves of the source don't show the new values as the view does.
    void PutWindow(const GreyWindow& window)
    {
        m_data.Remove(tag::VOILUTSequence);
        TDataset& owner = FindWindowOwner();
        for (const DicomTag tag : {tag::WindowCenter, tag::WindowWidth, kWindowExplanation, kVoiLutFunction})
            owner.Remove(tag);
        owner.SetFloat(tag::WindowCenter, window.centre);
        owner.SetFloat(tag::WindowWidth, window.width);
    }

    // Enhanced objects keep it in their functional groups.
    TDataset& FindWindowOwner()
    {
        TDataset* shared = nullptr;
        for (const DicomTag groups : {kPerFrameFunctionalGroups, kSharedFunctionalGroups}) {
            const TSequence* items = m_data.GetSequence(groups);
            if (!items || items->GetCount() == 0)
                continue;
            shared = &items->GetItem(0);
            if (const TSequence* window = shared->GetSequence(kFrameVoiLut); window && window->GetCount() > 0)
                return window->GetItem(0);
        }
        return shared ? shared->MakeSequence(kFrameVoiLut).Add() : m_data;
    }

    void PutPixels(const QByteArray& pixels)
    {
        const int bitsStored = m_image.GetPixelDescription().bitsStored;
        m_data.SetInt(tag::BitsAllocated, 16);
        m_data.SetInt(tag::BitsStored, bitsStored);
        m_data.SetInt(tag::HighBit, bitsStored - 1);
        m_data.Put(TElement::CreateFromData(tag::PixelData, pixels, VR::OW));
        m_object.SetTransferSyntax(QLatin1String(syntax::ExplicitLittleEndian));
    }

    IViewItem& m_view;
    IImageItem& m_image;
    TDicomObject& m_object;
    TDataset& m_data;
    const DicomExportOptions& m_options;
    const FrameInMemory m_frame;
};

// What is in the object now isn't a setting any more.
void RemoveRendered(IViewItem& view, const TDataset& rendered, const DicomExportOptions& options)
{
    const Orientation orientation = ChooseOrientation(view, options);
    const bool isTableShown = IsTableShown(*view.GetImageItem(), GetShownWindow(view));
    for (const auto& setting : FindEnhancements(view, options))
        view.GetFilterSettings().RemoveSetting(setting->GetFilter().GetFilterID());

    const auto window = FindSetting<TWindowLevelFS>(view, filterid::WindowLevel);
    if (options.includeStandardFilter && window)
        EditValues(*window, nullptr, [&](WindowLevelValues& values) {
            values.inverse = false;
            if (isTableShown)
                return;
            UseNoCurve(values);
            values.dynamic = 0;
            if (const auto written = ReadFrameFacts(rendered, 0).window) {
                values.window = written->width;
                values.level = written->centre;
            }
        });
    const auto transformation = FindSetting<TLTransformationFS>(view, filterid::Transformation);
    if (options.includeMirrorRotate)
        EditValues(*transformation, nullptr, [&](TransformationValues& values) {
            values.centre = orientation.MapDirection(values.centre);
            values.orientation = {};
        });
}

// What a function writes into the file that it is given.
QByteArray TakeText(const QString& pattern, const std::function<void(const QString&)>& write)
{
    const QString name = GetTempFileName(pattern);
    const auto removed = qScopeGuard([&] { QFile::remove(name); });
    write(name);
    QFile file(name);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

void SaveText(const QString& fileName, const QByteArray& text)
{
    if (text.isEmpty())
        return;
    QSaveFile file(fileName);
    if (!file.open(QIODevice::WriteOnly) || file.write(text) != text.size() || !file.commit())
        throw EStreamError(
            QStringLiteral("The file %1 can't be written: %2").arg(fileName, file.errorString()));
}

}

void DicomExportResult::SaveViewSettingsToFile(const QString& fileName) const
{
    SaveText(fileName, viewSettings);
}

void DicomExportResult::SaveMeasurementsToFile(const QString& fileName) const
{
    SaveText(fileName, measurements);
}

bool TDicomExporter::PixelDataNeedsModification(IViewItem& view, const DicomExportOptions& options)
{
    if (!view.GetImageItem())
        return false;
    return !FindEnhancements(view, options).empty() || (options.includeStandardFilter && IsCurveShown(view))
        || ChooseOrientation(view, options) != Orientation();
}

QString TDicomExporter::ValidateViewItem(const std::shared_ptr<IViewItem>& view)
{
    const QString obstacle = FindObstacle(view.get());
    return obstacle.isEmpty() ? FindRenderingObstacle(*view) : obstacle;
}

DicomExportResult TDicomExporter::ExportImage(const std::shared_ptr<IViewItem>& view,
    const QString& seriesInstanceUID, const DicomExportOptions& options)
{
    RaiseObstacle(FindObstacle(view.get()));
    const auto copy = TViewItemCloner::CloneViewItem(view);
    DicomExportResult result{.object = LoadSource(*view->GetDataItem())};
    TDataset& data = result.object->Data();
    if (PixelDataNeedsModification(*copy, options)) {
        RaiseObstacle(FindRenderingObstacle(*copy));
        data.SetString(tag::SOPInstanceUID, NewDicomUID());
        if (!seriesInstanceUID.isEmpty())
            data.SetString(tag::SeriesInstanceUID, seriesInstanceUID);
        ViewRenderer(*copy, *result.object, options).Render();
        RemoveRendered(*copy, data, options);
        result.pixelDataModified = true;
    }
    result.sopInstanceUID = data.GetString(tag::SOPInstanceUID);
    result.seriesInstanceUID = data.GetString(tag::SeriesInstanceUID);
    result.viewSettings = TakeText(QStringLiteral("YT/P-Data*.tmp"),
        [&](const QString& file) { SaveFilterSettingsFile(copy.get(), file); });
    if (copy->FindFilterSetting(filterid::Measurements))
        result.measurements = TakeText(QStringLiteral("YT/M-Data*.tmp"),
            [&](const QString& file) { SaveMeasurementsFile(copy.get(), file); });
    return result;
}
