// The texts that only this room shows. What they say stands in resources/LANGUAGE.DAT.
#pragma once

#include "foundation/texts/TextNumbers.h"

namespace text {
inline constexpr Number ScanBackups{1255};
inline constexpr Number MarkTheRightSide{1256};
inline constexpr Number MarkTheLeftSide{1257};
inline constexpr Number Scan{10200};
inline constexpr Number KindOfScanner{13000};
inline constexpr Number ScannerProgram{13001};
inline constexpr Number ScannerFolder{13002};
inline constexpr Number ScannerManufacturer{13003};
inline constexpr Number ScannerModel{13004};
inline constexpr Number NumberOfBackups{13005};
inline constexpr Number BackupFolder{13006};
inline constexpr Number AskedAfterScan{13008};
inline constexpr Number CloseStudy{13366};
inline constexpr Number Video{20000};
inline constexpr Number VideoColour{20003};
inline constexpr Number VideoGrey{20004};
inline constexpr Number VideoSingleImages{20006};
inline constexpr Number VideoFilm{20007};
inline constexpr Number VideoOfCamera{20010};
inline constexpr Number VideoOfProgram{20011};
inline constexpr Number ScansOfAnother{52800};
inline constexpr Number ScansLeftInFolder{52801};
inline constexpr Number CancelScan{52802};
inline constexpr Number SendAndStore{52803};
inline constexpr Number StudyOfNewImages{52804};
inline constexpr Number NoStoredPatient{52805};
inline constexpr Number NoScanBackups{52806};
inline constexpr Number BackupOfAnother{52807};
inline constexpr Number DeleteTheImage{52808};
inline constexpr Number ScanIsRunning{52809};
inline constexpr Number StudyIsBeingClosed{52810};
inline constexpr Number StudyIsClosed{52811};
inline constexpr Number ScansWereNotStored{52812};
inline constexpr Number ScanHeader{52813};
inline constexpr Number StudyOfOtherDatabase{52814};
inline constexpr Number UseValuesNevertheless{53100};
inline constexpr Number ScannerIsSlow{53101};
inline constexpr Number ScansWaitForPatient{53102};
inline constexpr Number StartCamera{53110};
inline constexpr Number CloseCamera{53111};
inline constexpr Number TakeImage{53112};
inline constexpr Number StartRecording{53113};
inline constexpr Number StopRecording{53114};
inline constexpr Number VideoProgramMissing{53115};
inline constexpr Number CameraNotFound{53116};
inline constexpr Number NoCameraSetUp{53117};
inline constexpr Number VideoIsRunning{53118};
inline constexpr Number CameraChoice{53119};
inline constexpr Number VideoProgramIsOpen{53120};
inline constexpr Number VideoProgramFailed{53121};
inline constexpr Number StudyStaysOpen{53500};
inline constexpr Number VideoOfAnother{53540};
inline constexpr Number VideoNotAskedFor{53541};
inline constexpr Number VideoProgramStaysOpen{53542};
inline constexpr Number ExposureFileIsOld{53550};
inline constexpr Number OthersScanIntoFolder{53551};
inline constexpr Number NoScanYet{53610};
inline constexpr Number BackupIsReplaced{53611};
inline constexpr Number NewImagesFor{53720};
inline constexpr Number AnotherIsSelected{53721};
inline constexpr Number ScansOfSeveral{53722};
}
