// Pictures made from all images of a series.
#pragma once

#include <memory>
#include <vector>

class IViewItem;
class IViewPort;
struct MouseInput;
struct Vector3;

// A series area shows them in place of the images. Main thread only.
class IAreaPictures
{
public:
    virtual ~IAreaPictures() = default;

    // The list stays the same as long as the object lives.
    virtual const std::vector<std::shared_ptr<IViewItem>>& GetViews() const = 0;
    // Goes on from a picture as wheel and keys go from image to image.
    virtual void Page(IViewItem& view, int steps) = 0;
    virtual void ShowPoint(const Vector3& point) = 0; // of the patient
    // The mouse is over one of them, without a button.
    virtual void PointAt(IViewPort& viewPort, const MouseInput& input) = 0;
    virtual void PointAway() = 0;
    // The series has more images than they were made from.
    virtual void ImagesAdded() { }
    // The area shows them no more.
    virtual void End() = 0;
};
