// Renders views into copies of their objects.
#pragma once

#include "export/ViewParts.h"
#include "foundation/dicom/DicomObject.h"

// The object becomes an image of its own whose pixels have these parts of the view. Measurements that have no
// room in it are taken out of the parts. Raises when the pixels can't be read or a filter fails.
void RenderView(IViewItem& view, ViewParts& parts, TDicomObject& object);
