// Takes out of images who they belong to.
#pragma once

#include "foundation/dicom/Dataset.h"
#include "platform/Exception.h"

// Follows the basic profile of DICOM PS3.15, Annex E. The same key replaces UIDs and the patient's ID always
// alike, so that images keep together; without it nobody finds the original again. An object that is
// anonymous already keeps its ID and UIDs, or workstations that forward it to each other would never come to
// rest. Of compressed pixels it removes only what lies beside them (see MayHideInCompression). Raises
// ENeverAnonymous for a document, a video or speech, and EAbort for an image that may have letters within its
// pixels, unless somebody has looked at those that usually do.
void Anonymize(TDataset& data, const QString& key, bool areLettersChecked = false);

// The object can't be anonymous by its kind. Other images of the study may be.
class ENeverAnonymous : public EAbort
{
    using EAbort::EAbort;
};

// How the SOP classes of such kinds begin: reports, documents, and what somebody has said.
inline constexpr const char* kNeverAnonymous[] = {
    "1.2.840.10008.5.1.4.1.1.88.", "1.2.840.10008.5.1.4.1.1.104.", "1.2.840.10008.5.1.4.1.1.9.4."};

// How the transfer syntaxes of videos begin.
inline constexpr char kVideoSyntaxes[] = "1.2.840.10008.1.2.4.10";

// Images of this kind often have the patient's name in the picture: ultrasound, photos, screenshots. Newer
// kinds of ultrasound and the like are branches of the older ones. An image whose row in the database doesn't
// tell its kind may be of these, too. So may one of modality "OT", whatever its class: scanned films are
// stored like radiographs.
bool OftenHasLetters(const QString& sopClass, const QString& modality);

QString NewAnonymizerKey();
// The key for further images after the patient was corrected. Images that had the same key get the same new
// one.
QString NextAnonymizerKey(const QString& key);
