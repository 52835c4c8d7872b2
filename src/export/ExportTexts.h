// The texts that only this room shows. What they say stands in resources/LANGUAGE.DAT.
#pragma once

#include "foundation/texts/TextNumbers.h"

namespace text {
// Gives names to the numbers under which the texts for exports are stored. The number is the key
// to the text, so a changed number brings up another text or none. The list is sorted by number,
// with gaps.
inline constexpr Number ActiveImageOnly{8000};
inline constexpr Number ActiveImageOnlyHint{8001};
inline constexpr Number AllSelectedImages{8002};
inline constexpr Number SelectedImagesHint{8003};
inline constexpr Number OpenMailProgram{8006};
inline constexpr Number OpenMailProgramHint{8007};
inline constexpr Number GreyScale{10500};
inline constexpr Number ExportSettingsCommand{10504};
inline constexpr Number ImagesToExport{10506};
inline constexpr Number ActiveImage{10510};
inline constexpr Number Selection{10512};
inline constexpr Number SeriesOption{10514};
inline constexpr Number ExportSettings{10520};
inline constexpr Number Quality{10522};
inline constexpr Number PngCompression{10526};
inline constexpr Number Uncompressed{10534};
inline constexpr Number AsRecorded{10558};
inline constexpr Number PlayAfterExport{10560};
inline constexpr Number FilmExportFailed{10572};
// Caption of the command that opens the mail form.
inline constexpr Number EMail{12238};
inline constexpr Number SendImagesByMail{12240};
// Caption of the command that exports the picture of the current view, without the form for
// several images.
inline constexpr Number ExportTheActiveImage{13620};
inline constexpr Number UseImagesInReport{13650};
// Caption of a command that is possible for images with several frames.
inline constexpr Number ExportThisFilm{50567};
inline constexpr Number ReplaceFile{50988};
inline constexpr Number ShutterNotBurnable{51525};
inline constexpr Number MotionJpeg{52600};
inline constexpr Number Mpeg4{52601};
inline constexpr Number Films{52602};
inline constexpr Number FramesPerSecond{52603};
inline constexpr Number JpegPictures{52604};
inline constexpr Number PngPictures{52605};
// Takes two numbers, first how many images are missing and then how many were asked for. The names
// of the images follow on the next lines.
inline constexpr Number ImagesNotExported{52606};
// Stands once in the message of a run, before the list of images that failed.
inline constexpr Number DiskIsFull{52607};
inline constexpr Number ImageWithNumber{52608};
inline constexpr Number FilmSpeed{52609};
inline constexpr Number SpeedAsSet{52610};
// Title of the progress dialog until a later step brings its own.
inline constexpr Number ExportingImages{52611};
// Takes the obstacle as its argument. It is a note on an image that was written, not an error.
inline constexpr Number ExportedUnrendered{52612};
inline constexpr Number FileType{52613};
inline constexpr Number PictureSize{52614};
inline constexpr Number ReplaceFiles{52615};
inline constexpr Number Show{52617};
// Raised before the target folder or file is made, so a damaged image leaves nothing behind there.
inline constexpr Number ImageIsDamaged{52618};
inline constexpr Number DicomOptions{52620};
inline constexpr Number WithPreprocessing{52621};
inline constexpr Number WithStandardFilter{52622};
inline constexpr Number WithMeasurementOverlay{52623};
inline constexpr Number WithSideMarkers{52624};
inline constexpr Number WithOrientation{52625};
inline constexpr Number WithOwnOrientation{52626};
inline constexpr Number RotatedClockwise{52627};
inline constexpr Number WithCompanionFiles{52628};
inline constexpr Number NotInDirectory{52901};
inline constexpr Number NoImageForDisc{52902};
inline constexpr Number EncryptionFailed{52903};
inline constexpr Number ImagesOfOtherNow{52925};
inline constexpr Number MailNotOpened{53001};
inline constexpr Number PicturesLieIn{53002};
inline constexpr Number TextOfTheMail{53009};
inline constexpr Number NoLetterOpen{53200};
inline constexpr Number LetterOutOfReach{53201};
inline constexpr Number LetterTookNothing{53202};
inline constexpr Number SeriesHasNoComment{53203};
inline constexpr Number FolderTakesNoFiles{53440};
inline constexpr Number LetterIsLocked{53520};
// Caption of the command that opens the form for exporting images.
inline constexpr Number ExportPicturesOrFilm{53602};
inline constexpr Number NoMailProgram{53603};
}
