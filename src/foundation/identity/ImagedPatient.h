// Of whom images were made. Ask here before images of several patients come together on a disc, a film, in a
// mail or a letter.
#pragma once

#include "interfaces/PatientIdentity.h"

#include <QStringList>

#include <vector>

class IDataItem;
class TDataset;

struct ImagedPatient
{
    PatientIdentity identity;
    QString birthDate;     // as DICOM writes it; empty where the image has none
    QStringList studies{}; // the UIDs of those that are known to be his
};

ImagedPatient PatientOf(const TDataset& object);
// Where the image of an animal lacks the date of birth, that of its study counts, as on the screen.
ImagedPatient PatientOf(const IDataItem& item);

// ID and name as TIDService compares them: one device writes names in capitals, another doesn't. Animals
// often have no ID: then only equal dates of birth are one patient, and a missing one is a date of its own,
// as in the image database. Within a study it speaks against nothing.
bool IsSamePatient(const ImagedPatient& a, const ImagedPatient& b);

// The place of the patient of the image among the studies that are known, which have an entry each. Another
// image of the study may bring his date of birth: whoever compares images of several studies looks at all of
// them first, and then compares these entries.
int JoinStudy(std::vector<ImagedPatient>& studies, const ImagedPatient& image);

// The place of the patient among those that are known. Who isn't yet comes last.
int JoinPatient(std::vector<ImagedPatient>& known, const ImagedPatient& patient);

// Each patient of the images once.
std::vector<ImagedPatient> JoinPatients(const std::vector<ImagedPatient>& images);
