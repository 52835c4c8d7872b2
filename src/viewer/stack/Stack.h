// Where the user is among the images of a series area.
#pragma once

#include "data/container/ViewsList.h"
#include "interfaces/DataItem.h"

class TSeriesArea;

// A single image: a view, or a frame of a film.
struct StackImage
{
    std::shared_ptr<IImageItem> item;
    int frame = 0;

    std::optional<ImagePlane> GetPlane() const { return item ? item->GetImagePlane(frame) : std::nullopt; }
};

// The images through which wheel, sliders and playback go: the views of the area or, where a film is shown,
// its frames. Of several tiles the active one counts, else the first. Keeps what it found when it was made;
// main thread only.
class TStack
{
public:
    explicit TStack(TSeriesArea& area);

    int GetCount() const;
    int GetIndex() const { return m_index; } // -1 when the area is empty
    StackImage GetImage(int index) const;
    StackImage GetShown() const { return GetImage(m_index); }

    // Shows the image with that index; outside the stack, that at the nearest end.
    void GoTo(int index) const;

    bool IsFilm() const { return m_film != nullptr; }
    bool IsSameAs(const TStack& other) const { return &m_area == &other.m_area && m_film == other.m_film; }

private:
    TSeriesArea& m_area;
    TViewsList::Items m_views;
    std::shared_ptr<IViewItem> m_film;
    int m_index = -1;
};

// Whether both have the same direction. Slices seen from opposite sides don't have it, images that lie
// nowhere do.
bool AreSlicesParallel(const StackImage& a, const StackImage& b);

using StackCondition = std::function<bool(const StackImage&)>;

// Shows the image, or the frame of a film, whose plane is nearest to the point. Where a place was scanned
// several times it stays with the run that is shown, as with one strength of diffusion. Images that the
// condition refuses, and those without a plane, are left out; without any the area stays as it is. Pictures
// in place of the images show the point itself.
void ShowNearestImage(TSeriesArea& area, const Vector3& point, const StackCondition& condition);

// Whether the point lies between images that the condition allows, or in one of them.
bool Encloses(const TSeriesArea& area, const Vector3& point, const StackCondition& condition);
