// The texts that only this room shows. What they say stands in resources/LANGUAGE.DAT.
#pragma once

#include "foundation/texts/TextNumbers.h"

namespace text {
// The number alone ties a constant to its text. A constant can be renamed freely, but another
// number shows another text. The list is in rising order, which makes a number that is used twice
// easy to notice; put new ones where they belong.
inline constexpr Number DescriptionMissing{2754};
inline constexpr Number EMailAddressMissing{2756};
inline constexpr Number HostInvalid{2757};
inline constexpr Number AETitleTaken{2758};
inline constexpr Number DescriptionTaken{2759};
// These five run from 10300 to 10304 without a gap.
inline constexpr Number StudyNew{10300};
inline constexpr Number Seen{10301};
inline constexpr Number Reported{10302};
inline constexpr Number ReportChecked{10303};
inline constexpr Number Finished{10304};
// From here on the numbers leave gaps, as between 12056 and 12062. Always use the constants, and
// don't get one text by adding to the number of another.
inline constexpr Number MediumPartlyFilled{12054};
inline constexpr Number WritingTheMedium{12056};
inline constexpr Number TheMediumWasWritten{12062};
inline constexpr Number CheckingTheMedium{12066};
inline constexpr Number TheMediumWasChecked{12068};
inline constexpr Number MediumUnreadable{12070};
inline constexpr Number RemovingArchivedImages{12072};
inline constexpr Number ArchivedImagesRemoved{12076};
inline constexpr Number ArchivedImagesNotRemoved{12078};
inline constexpr Number MediumNotWritten{12080};
inline constexpr Number LookingForStudies{12104};
inline constexpr Number Compressing{12106};
inline constexpr Number ChoosingStudies{12108};
inline constexpr Number NothingToArchive{12110};
inline constexpr Number MediumNotFull{12124};
// The constants are inline, so every source file that includes this header shares one definition
// of each.
inline constexpr Number StationDeletedWhileEditing{50300};
inline constexpr Number StationDeleted{50301};
inline constexpr Number StationChangedMeanwhile{50311};
inline constexpr Number BothPartsOnDiscs{51424};
inline constexpr Number ImagesKept{51582};
inline constexpr Number PictureFolderMissing{52150};
inline constexpr Number StoreBusy{52151};
inline constexpr Number PasswordOfOtherStation{52904};
inline constexpr Number MailOfMovedStudy{52928};
inline constexpr Number KeyWithoutEncryption{53315};
inline constexpr Number OnlyOldStudies{53601};
inline constexpr Number DatabaseWasMissing{53700};
inline constexpr Number StudiesWaitToBeSent{53702};
inline constexpr Number CorrectHereToo{54671};
inline constexpr Number FormerPatientOnDisc{54692};
inline constexpr Number ArchivedImagesInTrash{54770};
inline constexpr Number ArchivesHaveImages{54771};
}
