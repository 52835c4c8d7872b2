// The texts that only this room shows. What they say stands in resources/LANGUAGE.DAT.
#pragma once

#include "foundation/texts/TextNumbers.h"

namespace text {
inline constexpr Number TagCondition{13440};
inline constexpr Number CallingTitleCondition{13442};
inline constexpr Number CalledTitleCondition{13444};
inline constexpr Number ForwardAction{13460};
inline constexpr Number CopyToFolderAction{13462};
inline constexpr Number CopyToDatabaseAction{13463};
inline constexpr Number TagParameter{13480};
inline constexpr Number ImagesGone{51101};
inline constexpr Number ImagesMissing{51102};
inline constexpr Number ImagesSent{51104};
inline constexpr Number ShowDebugInformation{51114};
inline constexpr Number PictureOwnerUnclear{51450};
inline constexpr Number StationKnowsEarlierName{51520};
inline constexpr Number CannotEncrypt{53300};
inline constexpr Number MailStationGone{53301};
inline constexpr Number NoMailAccount{53302};
inline constexpr Number MailTooLarge{53303};
inline constexpr Number MailAddressInvalid{53304};
inline constexpr Number KeyMissing{53305};
inline constexpr Number MailPasswordUnreadable{53306};
inline constexpr Number KeyUnused{53316};
// Takes one argument: the names of the images, each made with RefusedImage and joined by "; ".
inline constexpr Number MissingImages{53704};
// Takes the absent folders, joined by commas. It follows MissingImages after a blank, so it has to
// be a sentence of its own.
inline constexpr Number FoldersNotThere{53705};
inline constexpr Number CopiedWithoutMissing{53706};
// Anonymize raises it for a kind of image that often has letters, when BurnedInAnnotation says
// neither YES nor NO and nobody has looked at the pixels.
inline constexpr Number LettersInPictures{54204};
inline constexpr Number StationRefusesImages{54602};
// Takes the series number, then the image number. TellMissing names missing images with it, too,
// so the wording has to fit there.
inline constexpr Number RefusedImage{54605};
inline constexpr Number RefusedPicture{54606};
}
