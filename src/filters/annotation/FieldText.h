// The facts of a shown image as texts.
#pragma once

#include "filters/annotation/AnnotationLayouts.h"

class IViewItem;

// The value of a line behind its caption: of the shown frame, with the window and zoom that the view has now.
// Empty when the image has no such value.
QString GetFieldText(const AnnotationItem& line, const IViewItem& view);
