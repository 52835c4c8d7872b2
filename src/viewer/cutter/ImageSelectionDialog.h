// Which of two images the user keeps.
#pragma once

#include "interfaces/ViewItem.h"

enum class ChosenImage
{
    None,
    Source,
    Cut
};

// Shows the source beside what was cut out of it. None: the user closed the window.
ChosenImage ChooseImage(const std::shared_ptr<IViewItem>& source, const QString& cutFileName);
