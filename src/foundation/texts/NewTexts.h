// Texts that were added lately.
#pragma once

#include "foundation/texts/TextNumbers.h"

namespace text {
}
