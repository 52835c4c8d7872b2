/*
 * Turns one line of an annotation layout into text for the frame that a view shows. GetFieldText
 * hands the line's tag to FactText, which takes some facts from the view or image as they are now
 * and leaves the others to the header. Header values go through ElementText, which finds the
 * element for the frame, and ValueText, which formats it by its VR. Empty text means "not told"
 * all the way up: helpers then try another source, and at the end the caption is dropped too.
 */
#include "filters/annotation/FieldText.h"

#include "filters/windowlevel/ActiveWindow.h"
#include "foundation/frames/FrameHeader.h"
#include "foundation/identity/PersonName.h"
#include "foundation/texts/DisplayText.h"
#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"

#include <QLocale>

namespace {

constexpr int kFloatDigits = 7; // what a number of 32 bits can tell
const QString kUnreadable = QStringLiteral("??");

QString NumberText(const TElement& element)
{
    if (element.GetVM() != 1) // several numbers, as of a pixel spacing
        return element.GetAsString().trimmed();
    const auto number = element.AsFloat();
    return number ? NumberToDisplayText(*number) : element.GetAsString().trimmed();
}

// The VR decides the format, not the tag. Whole numbers and floats that can't be read show as
// question marks, while a DS that can't be read shows its raw text.
QString ValueText(const TElement& element)
{
    switch (element.GetVR()) {
    case VR::PN:
        return PersonNameToDisplayText(element.GetAsString());
    case VR::DS:
        return NumberText(element);
    case VR::DA:
        return DicomDateToDisplayText(element.GetAsString());
    case VR::TM:
        return DicomTimeToDisplayText(element.GetAsString());
    case VR::US:
    case VR::SS:
    case VR::UL:
    case VR::SL: {
        const auto number = element.AsInt();
        return number ? QString::number(*number) : kUnreadable;
    }
    case VR::FL:
    case VR::FD: {
        const auto number = element.AsFloat();
        // Writing seven digits and reading them back removes the noise of a 32-bit float: 0.1
        // stored as 0.100000001490116 becomes "0.1" and then 0.1 again.
        return number ? NumberToDisplayText(QString::number(*number, 'g', kFloatDigits).toDouble())
                      : kUnreadable;
    }
    default:
        return element.GetAsString().simplified();
    }
}

QString WindowText(const IViewItem& view)
{
    const auto setting =
        std::dynamic_pointer_cast<TWindowLevelFS>(view.FindFilterSetting(filterid::WindowLevel));
    const WindowLevelValues values = setting ? setting->GetValues() : WindowLevelValues();
    // An empty text here drops the whole line, caption included.
    if (values.window <= 0 || UsesTable(view)) // no window yet, or a table in its place
        return {};
    return QStringLiteral("W: %1 C: %2")
        .arg(ValueInWindowText(values.window, values.window), ValueInWindowText(values.level, values.window));
}

QString ElementText(DicomTag tag, const IViewItem& view, IImageItem& image)
{
    const TDataset* dataset = DatasetOf(&image);
    const TElement* element = dataset ? FindFrameElement(*dataset, view.GetFrameIndex(), tag) : nullptr;
    return element ? ValueText(*element) : QString();
}

// Each kind of image tells its side elsewhere.
QString SideText(const IViewItem& view, IImageItem& image)
{
    // The first tag with a text wins, so the order matters when a header has several of them.
    for (const DicomTag tag : {tag::ImageLaterality, tag::FrameLaterality, tag::Laterality})
        if (const QString side = ElementText(tag, view, image); !side.isEmpty())
            return side;
    return {};
}

// Tomosyntheses have only the code of their view.
QString ViewPositionText(const IViewItem& view, IImageItem& image)
{
    const QString position = ElementText(tag::ViewPosition, view, image);
    const int mammoView = image.GetMammoView();
    // A position in the header goes first. Without one, codes 1 and 2 give CC and higher ones MLO;
    // 0 leaves the text empty.
    if (!position.isEmpty() || mammoView == 0)
        return position;
    return mammoView <= 2 ? QStringLiteral("CC") : QStringLiteral("MLO");
}

QString FactText(DicomTag tag, const IViewItem& view, IImageItem& image)
{
    switch (tag) {
    case tag::InstanceNumber:
        // The third of 60 frames reads "3/60", as the index counts from 0. An image with a single
        // frame leaves the switch and shows the number in its header.
        if (image.IsMultiFrame())
            return QStringLiteral("%1/%2").arg(view.GetFrameIndex() + 1).arg(image.GetFrameCount());
        break;
    case tag::ZoomFactor:
        return QLocale().toString(view.GetTransformInfo()->GetScale(), 'f', 2);
    case tag::WindowCenter:
    case tag::WindowWidth:
        return WindowText(view);
    // Either tag gives both numbers, width first.
    case tag::Rows:
    case tag::Columns:
        return QStringLiteral("%1 x %2").arg(image.GetWidth()).arg(image.GetHeight());
    case tag::ImageLaterality:
        return SideText(view, image);
    case tag::ViewPosition:
        return ViewPositionText(view, image);
    }
    return ElementText(tag, view, image);
}

}

QString GetFieldText(const AnnotationItem& line, const IViewItem& view)
{
    const auto image = view.GetImageItem();
    const QString value = image ? FactText(line.tag, view, *image) : QString();
    return value.isEmpty() || line.caption.isEmpty() ? value : line.caption + ' ' + value;
}
