// Cuts a part out of an image and shows it in its place.
#pragma once

#include "frame/actions/Command.h"

#include <vector>

std::vector<Command> CutterCommands();

// A rectangle in pixels of the image. The cut becomes a new series of the study, which stands where the
// source stood, with all that the user chose for it but the place and the measurements. Of a scan the user
// chooses which of both he keeps. Main thread only; raises when nothing was cut.
void CutOut(const std::shared_ptr<IViewItem>& view, const QRectF& drawn);
