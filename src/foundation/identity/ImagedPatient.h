// Of whom images were made. Ask here before images of several patients come together on a disc, a film, in a
// mail or a letter.
#pragma once

#include "interfaces/PatientIdentity.h"

#include <vector>

class IDataItem;
class TDataset;

struct ImagedPatient
{
    PatientIdentity identity;
    QString birthDate; // as the image has it; empty where it has none
};

ImagedPatient PatientOf(const TDataset& object);
ImagedPatient PatientOf(const IDataItem& item);

// ID and name as TIDService compares them: one device writes names in capitals, another doesn't. Animals
// often have no ID: then two different dates of birth are two patients, but a missing date speaks against
// nothing.
bool IsSamePatient(const ImagedPatient& a, const ImagedPatient& b);

// The same for several images in turn: once one of them has a date of birth, it is the known patient's, and
// tells him from the next one of that name.
bool IsOneMoreOf(ImagedPatient& known, const ImagedPatient& image);

// When the first of several images has no date of birth, its patient gets that of the others. Where
// these have different ones nobody knows whose it is, and none of them is its patient's.
ImagedPatient CompletedBy(const std::vector<ImagedPatient>& others, ImagedPatient patient);

// The place of the patient among those that are known. Who isn't yet comes last.
int JoinPatient(std::vector<ImagedPatient>& known, const ImagedPatient& patient);
