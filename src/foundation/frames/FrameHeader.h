// What a header says of one frame.
#pragma once

#include "foundation/dicom/Dataset.h"
#include "interfaces/FrameFacts.h"
#include "interfaces/PixelDescription.h"

// The element that holds for a frame: of the frame's functional groups, else of those that all frames share,
// else of the header itself. Null when none has a value.
const TElement* FindFrameElement(const TDataset& header, int frame, DicomTag tag);
inline TElement* FindFrameElement(TDataset& header, int frame, DicomTag tag)
{
    return const_cast<TElement*>(FindFrameElement(std::as_const(header), frame, tag));
}

// Whether each frame has facts of its own. Otherwise those of one hold for all.
bool DoFramesDiffer(const TDataset& header);

// Where rows and columns of a frame lead in the patient. Without length where unknown.
struct PatientAxes
{
    Vector3 row;
    Vector3 column;
};
// Radiographs only name the sides of the patient to which rows and columns lead. That is enough.
PatientAxes ReadPatientAxes(const TDataset& header, int frame);

// Stored values that aren't image: one, or all up to a limit.
std::optional<PixelRange> ReadPadding(const TDataset& header);

// A missing or useless value leaves what new facts have.
FrameFacts ReadFrameFacts(const TDataset& header, int frame);

// Writes the layout into the header of a new image, whose values aren't signed and fill the lowest bits.
void DescribePixels(TDataset& header, const PixelDescription& layout);
// The spacing is in millimetres. Nothing changes when it is unknown.
void DescribeSpacing(TDataset& header, QSizeF spacing);
