/*
 * Draws corner texts, orientation letters and rulers onto a bitmap, using the layouts that were
 * read when the filter was constructed. Annotate does the work for two callers: ApplyFilter draws
 * into the real picture, and FindTexts runs the same code on a dummy to learn where the texts lie.
 * Other drawing code can thus keep clear of them without a second calculation of the layout.
 */
#include "filters/annotation/AnnotationFilter.h"

#include "filters/annotation/CornerTexts.h"
#include "filters/annotation/FieldText.h"
#include "filters/annotation/OrientationLetters.h"
#include "filters/annotation/Ruler.h"
#include "filters/measurements/MeasurementSetting.h"
#include "foundation/ini/IniFile.h"
#include "foundation/services/Log.h"
#include "frame/config/viewer/ColorFontConfig.h"
#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"
#include "interfaces/ViewItem.h"
#include "platform/DataFolder.h"

namespace {

// Both files are read in one attempt: if either throws, the layouts are empty and the corners stay
// without texts, while letters and rulers are still drawn.
AnnotationLayouts ReadLayouts()
{
    try {
        return {TIniFile::Load(DataPath(kDisplayIni)), TIniFile::Load(kTemplateFolder + kDisplayIni)};
    } catch (const std::exception& error) {
        LogError(QStringLiteral("TAnnotationFilter"), QString::fromUtf8(error.what()));
        return {};
    }
}

// Anything not meant for the screen, such as a print, has its scale multiplied by the configured
// AnnotationScale.
DrawingStyle StyleOf(const IViewItem& view)
{
    const DrawingStyle style(view);
    return view.IsForScreen() ? style : DrawingStyle(style.GetScale() * ColorFontConfig().AnnotationScale);
}

// The chest wall of a right breast is at the right edge of its image, that of a left one at the left.
bool IsTissueLeft(const IImageItem& image, Orientation orientation)
{
    // Odd view numbers stand for left breasts. Example: a left breast that is mirrored gives true
    // and true, which are equal, so its tissue lies on the right.
    const bool isLeftBreast = image.GetMammoView() % 2 == 1;
    const bool isTurnedRound = orientation.MapDirection({1, 0}).x() < 0;
    return isLeftBreast != isTurnedRound;
}

// Millimetres; 0 when unknown.
double PixelSizeOnScreen(const IViewItem& view, const TTransformInfo& transform)
{
    // Example: a pixel 0.1 mm wide, shown at scale 2 with aspect 1, gives 0.05 mm for each screen
    // pixel. An empty size or a scale of 0 gives 0 and avoids the division.
    const QSizeF pixel = PixelSizeOf(view);
    const double onScreen = transform.GetScale() * transform.GetPlacement().pixelAspect.x();
    return pixel.isEmpty() || onScreen <= 0 ? 0 : pixel.width() / onScreen;
}

}

TAnnotationFilter::TAnnotationFilter()
    : TFilter(filterid::Annotation, filtercategory::Annotations, QStringLiteral("Annotation Filter"))
    , m_layouts(ReadLayouts())
{
}

bool TAnnotationFilter::ApplyFilter(IViewItem* view, IImgBuffer*, IImgBuffer& destination, IFilterSetting*)
{
    auto* bitmap = Supports<IBitmapBuffer>(&destination);
    if (!bitmap || !view || !view->GetImageItem())
        return false;
    QPainter painter(&bitmap->GetImage());
    Annotate(*view, painter, bitmap->GetImage().size());
    return true;
}

std::vector<QRectF> TAnnotationFilter::FindTexts(const IViewItem& view) const
{
    std::vector<QRectF> places;
    // The painter needs some picture to work on, but only the places count. The real size comes
    // from the view's placement.
    QImage nothing(1, 1, QImage::Format_RGB32);
    QPainter painter(&nothing);
    if (view.GetImageItem())
        Annotate(view, painter, view.GetTransformInfo()->GetPlacement().viewSize, &places);
    return places;
}

void TAnnotationFilter::Annotate(
    const IViewItem& view, QPainter& painter, QSize size, std::vector<QRectF>* places) const
{
    const auto image = view.GetImageItem();
    const auto transform = view.GetTransformInfo();
    const bool isMammogram = image->GetMammoView() != 0;
    const DrawingStyle style = StyleOf(view);
    // Rulers stand on the left, except in mammograms whose tissue lies there; a view number of 0
    // means no mammogram.
    const Sheet sheet{.painter = painter,
        .style = style,
        .size = size,
        .edge = style.Length(ColorFontConfig().FocusWidth),
        .isRulerLeft = !isMammogram || !IsTissueLeft(*image, transform->GetOrientation()),
        .places = places};

    const double pixelSize = PixelSizeOnScreen(view, *transform);
    const TDataset* header = DatasetOf(image.get());
    if (!header) // a picture that says nothing of a patient
        return DrawRulers(sheet, pixelSize, {});

    const QString modality = image->GetModality();
    // The lines point into m_layouts, which is const and so keeps them valid. Lines without a
    // layout leave their text empty.
    const auto lines = m_layouts.GetLines(modality.isEmpty() ? QStringLiteral("CT") : modality);
    CornerTexts texts;
    for (int i = 0; i < kCornerLines; ++i)
        if (lines[i])
            texts[i] = GetFieldText(*lines[i], view);
    const bool isPrint = isMammogram && !view.IsForScreen();
    const auto letters =
        LettersOfSides(ReadPatientAxes(*header, view.GetFrameIndex()), transform->GetOrientation());
    const auto write = [&](const Sheet& target) {
        DrawOrientationLetters(target, letters);
        DrawCornerTexts(target, texts, isPrint ? CornerPlaces::RulerSide : CornerPlaces::FourCorners,
            isPrint ? ColorFontConfig().AnnotationColor
                    : ColorFontConfig().GetAnnotationColor(image->GetStudyRelation()));
    };
    // The letters and texts go first to a sheet that collects their places in a list of its own.
    // DrawRulers needs that list to take account of them, and only then are they written with the
    // caller's places. Without the separate list, a caller of FindTexts would get them twice.
    std::vector<QRectF> written;
    Sheet measured = sheet;
    measured.places = &written;
    write(measured);
    DrawRulers(sheet, pixelSize, written);
    write(sheet);
}
