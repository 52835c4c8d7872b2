#pragma once

#include <memory>

class IDataItem;
struct LoadItem;

// Divides the loading window for the first image of a request, as the user has set it up for the modality.
// Not where images hang, nor while Shift is held, nor for whole studies, whose window is divided before.
void LayOutForRequest(const LoadItem& request, const std::shared_ptr<IDataItem>& first);
