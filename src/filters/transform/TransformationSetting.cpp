/*
 * Works out the pan of an image, and resets, copies and stores the values of its transformation.
 * PanOf adds the shift of a leaning image to the user's centre and needs a placement whose
 * orientation, scale and sizes are already set. Changes to the setting are made in a copy of its
 * values, which is then put back as a whole.
 */
#include "filters/transform/TransformationSetting.h"

#include "foundation/frames/ImageNumbers.h"
#include "interfaces/Serializer.h"

QPointF PanOf(const TransformationValues& values, const TTransformInfo::Placement& placement)
{
    if (values.lean == Lean::None)
        return values.centre;
    const TTransformInfo transform(placement);
    const QPointF edge = transform.ScreenToImageDirection({placement.viewSize.width() / 2.0, 0});
    const QSizeF size = placement.imageSize;
    // The right of the screen is sought in the image, so after a quarter turn the height of the
    // image counts instead of its width.
    const QPointF towardsRight = placement.orientation.Inverse().MapDirection({1, 0});
    const QPointF imageEdge(towardsRight.x() * size.width() / 2, towardsRight.y() * size.height() / 2);
    // With square pixels, an image 300 wide at scale 2 in a view 400 wide gives 150 - 100 = 50.
    const QPointF pan = imageEdge - edge; // puts the image's right edge on that of the view
    return values.centre + (values.lean == Lean::Right ? pan : -pan);
}

void TLTransformationFS::Reset(IViewItem& view)
{
    if (view.GetImageItem()) {
        // Starts from the current values, so lean, room and interpolation aren't cleared here.
        TransformationValues values = GetValues();
        values.zoomFactor = 1;
        values.centre = {};
        values.orientation = {};
        values.isChosen = false;
        SetValues(values);
    }
    TValueSetting::Reset(view);
}

void TLTransformationFS::Assign(const IFilterSetting& source)
{
    // Kept before the base class overwrites them: a setting takes over how another image lies, but
    // not its interpolation.
    const TransformationValues own = GetValues();
    TValueSetting::Assign(source);
    TransformationValues values = GetValues();
    values.greyInterpolation = own.greyInterpolation;
    values.colourInterpolation = own.colourInterpolation;
    SetValues(values);
}

void TLTransformationFS::ReadData(IDataReader& reader)
{
    const ReadPass pass(reader);
    // The current values serve as defaults, and each entry is checked by itself, so a bad one
    // doesn't discard the others.
    TransformationValues values = GetValues();
    const int state = reader.ReadInteger(QStringLiteral("MirrorRotateState"), values.orientation.Number());
    const double zoom = reader.ReadFloat(QStringLiteral("ZoomFactor"), values.zoomFactor);
    const QPointF centre(reader.ReadFloat(QStringLiteral("CenterX"), values.centre.x()),
        reader.ReadFloat(QStringLiteral("CenterY"), values.centre.y()));
    if (Orientation::IsValid(state))
        values.orientation = Orientation(state);
    // A zoom of 0 would give a scale of 0, at which no screen point leads back to an image point.
    if (zoom > 0 && CanImageHave(imagenumber::Zoom, zoom))
        values.zoomFactor = zoom;
    if (CanImageHave(imagenumber::Place, centre))
        values.centre = centre;
    SetValues(values);
}

void TLTransformationFS::WriteData(IDataWriter& writer)
{
    const TransformationValues values = GetValues();
    WritePass pass(writer);
    // The names must match those in ReadData, or stored values aren't found again.
    writer.WriteInteger(QStringLiteral("MirrorRotateState"), values.orientation.Number());
    writer.WriteFloat(QStringLiteral("ZoomFactor"), values.zoomFactor);
    writer.WriteFloat(QStringLiteral("CenterX"), values.centre.x());
    writer.WriteFloat(QStringLiteral("CenterY"), values.centre.y());
    pass.Commit();
}
