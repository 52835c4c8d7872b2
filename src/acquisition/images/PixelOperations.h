// What some scanners' images need, on the pixels as ReadImage has checked them or a reader has made them.
#pragma once

#include "foundation/dicom/Dataset.h"

// All allocated bits count when a value is higher than those that are said to be stored can hold.
void KeepHighValues(TDataset& image);

// Dark becomes bright: each value is taken from the largest one that so many bits can hold; higher values
// become 0. With 0 bits, as many count as the largest pixel needs.
void InvertPixels(TDataset& image, int bits = 0);

// Replaces the pixels below the threshold of the settings, which a detector's dead lines leave.
void ApplyLineFilter(TDataset& image);

// Spreads the values that occur over 12 bits, unless they fit already.
void ScaleTo12Bits(TDataset& image);

// Four pixels become one. A last odd row or column is dropped.
void HalveResolution(TDataset& image);
