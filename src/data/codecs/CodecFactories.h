// The factories of pictures and of compressed frames.
#pragma once

// Registers them in the order in which loaders ask them: the system's own compression (".bzp", frames of
// DICOM objects only), JPEG 2000, JPEG and TIFF (whole files only). The factory of DICOM files comes behind
// them.
void RegisterCodecFactories();
