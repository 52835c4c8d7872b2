// Texts that were added lately.
#pragma once

#include "foundation/texts/TextNumbers.h"

namespace text {
// Gives names to the numbers of texts, as compile-time constants for use with Text. The number is
// what ties a name to its line in a language file, so changing it makes the name stand for another
// text or for none, while the name itself can change freely along with its uses. A new text needs
// a number of its own: of two lines with the same number, ReadLanguageFile keeps the first. The
// entries are not sorted by number, so search the whole list before taking one.
inline constexpr auto OnlyFirstPageShown = Number(54604);
inline constexpr auto PrinterNameTaken = Number(54509);
inline constexpr auto ScansOfSeveral = Number(53722);
inline constexpr auto FilmIsBeingSent = Number(54508);
inline constexpr auto OnlyFirstPages = Number(54603);
inline constexpr auto StationRefusesImages = Number(54602);
inline constexpr auto SomeImagesWouldBeLost = Number(54601);
inline constexpr auto ImagesNotStoredHere = Number(54600);
inline constexpr auto NewPatientNeedsRoom = Number(54210);
inline constexpr auto TableRefused = Number(54507);
inline constexpr auto NotInTrueSize = Number(54506);
inline constexpr auto LargerThanField = Number(54505);
inline constexpr auto SizeUnknown = Number(54504);
inline constexpr auto FilmImagesCut = Number(54503);
inline constexpr auto FilmImagesSmaller = Number(54502);
inline constexpr auto SettingRefused = Number(54501);
inline constexpr auto PrintersOwn = Number(54500);
inline constexpr auto MergeInstead = Number(53750);
inline constexpr auto AnotherIsSelected = Number(53721);
inline constexpr auto NewImagesFor = Number(53720);
inline constexpr auto TypedTextsNotAnonymous = Number(54205);
inline constexpr auto LettersInPictures = Number(54204);
inline constexpr auto PicturesMayNamePatient = Number(54203);
inline constexpr auto NothingToSendAnonymously = Number(54202);
inline constexpr auto LeftOutAsDocuments = Number(54201);
inline constexpr auto MailOfMovedStudy = Number(52928);
inline constexpr auto ImageOfOther = Number(52929);
inline constexpr auto RetrievesWereCutOff = Number(54104);
inline constexpr auto RetrieveDeleted = Number(54103);
inline constexpr auto StitchingStillRuns = Number(54102);
inline constexpr auto ImagesStillBeingSent = Number(54101);
inline constexpr auto NewImagesOfOtherDatabase = Number(54100);
}
