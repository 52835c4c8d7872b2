// Renders views into copies of their objects.
#pragma once

#include "export/ViewParts.h"
#include "foundation/dicom/DicomObject.h"

// Makes the object a new image whose pixels have these parts of the view. Measurements for which it has no
// free overlay are taken out of the parts. Raises when the pixels can't be read or a filter fails.
void RenderView(IViewItem& view, ViewParts& parts, TDicomObject& object);
