#pragma once

#include "data/container/LoadActions.h"

#include <functional>
#include <stop_token>

// Told of each request for images that are to be shown, in the thread of the retrieve and before anything is
// loaded for it. All requests of a retrieve come with its token. Raises EMoveCancelled when the user would
// rather keep what is loaded.
using PrepareRequest =
    std::function<void(const std::shared_ptr<TLoadAction>& request, const std::stop_token& retrieve)>;
