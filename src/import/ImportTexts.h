// The texts that only this room shows. What they say stands in resources/LANGUAGE.DAT.
#pragma once

#include "foundation/texts/TextNumbers.h"

namespace text {
// Each constant is the number that Text() takes to find a caption, so a number changed here must
// be changed in the language data too.
inline constexpr Number SaveAll{1813};
inline constexpr Number SaveTheActiveImage{7345};
inline constexpr Number EditStoredImageData{7346};
inline constexpr Number EditImageData{7347};
inline constexpr Number ImportPictures{10569};
inline constexpr Number AddToPatientOnDisplay{10767};
// This number and the next three serve the dialog for a picture's date: two radio buttons, the
// title of their group and the window title.
inline constexpr Number FileDate{13701};
inline constexpr Number OtherDateAndTime{13702};
inline constexpr Number DateOfTheImage{13703};
inline constexpr Number ImportAPicture{13704};
inline constexpr Number ImportIncomplete{13705};
inline constexpr Number TheLogTellsMore{13706};
inline constexpr Number StoredWithOtherData{51200};
inline constexpr Number EditListHint{51201};
inline constexpr Number PatientLine{51202};
inline constexpr Number StudyLine{51203};
inline constexpr Number FilesLine{51204};
inline constexpr Number ChangedWhileStoring{51211};
inline constexpr Number FolderHasNoImages{51560};
inline constexpr Number OpenPatientFirst{51563};
inline constexpr Number PictureWithoutPatient{52931};
}
