// Which images a command means. All that sends, exports, prints, mails or writes discs asks here: not every
// open image is on the screen, or has a view.
#pragma once

#include <memory>
#include <vector>

class IDataItem;
class IViewItem;

enum class ImageScope
{
    Selected,     // in any window, and the active one
    ActiveSeries, // also X-rays of it without a place on the screen; pictures that were made from it
    ShownSeries,  // the same of all series on the screen, but the images that such pictures were made from
    Unsaved,
    Open
};

struct MeantImage
{
    std::shared_ptr<IDataItem> item;
    std::shared_ptr<IViewItem> view = {}; // null while no area shows it
};

std::vector<MeantImage> FindMeantImages(ImageScope scope);

// To be called after the user was asked, for images that were found before. Raises when one was closed or
// replaced meanwhile, with a text for him. One that has only got another place is still open.
void RequireOpen(const std::vector<MeantImage>& images);

// Makes the views that are missing, or have ended since: they show the images as the user left them. What
// can't be shown is left out.
std::vector<std::shared_ptr<IViewItem>> GetViewsOf(const std::vector<MeantImage>& images);
