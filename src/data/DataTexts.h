// The texts that only this room shows. What they say stands in resources/LANGUAGE.DAT.
#pragma once

#include "foundation/texts/TextNumbers.h"

namespace text {
inline constexpr Number ImageNotShown{50852};
inline constexpr Number ReportIncomplete{52700};
inline constexpr Number ImagesNotLoaded{53561};
inline constexpr Number NumberOfImageIsTaken{54300};
inline constexpr Number OnlyFirstPageShown{54604};
inline constexpr Number FolderNotOpened{54773};
inline constexpr Number PackedFolderNotOpened{54774};
inline constexpr Number DicomDirNotOpened{54775};
inline constexpr Number FilesNotLoaded{54782};
}
