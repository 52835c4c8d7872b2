// Hanging protocols in the user's words.
#pragma once

#include "viewer/protocols/HangingProtocol.h"

// A line for each restriction.
QString GetProtocolHint(const THangingProtocol& protocol);
// The grid, and a line for each area.
QString GetLayoutHint(const THangingProtocolLayout& layout);
// "[PRIOR1] Thorax/3"
QString DescribeDisplaySet(const TDisplaySet& set);
