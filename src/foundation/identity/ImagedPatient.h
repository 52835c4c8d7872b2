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
ImagedPatient PatientOf(IDataItem& item);

// ID and name as TIDService compares them: one device writes names in capitals, another doesn't. Animals often
// have no ID: then two different dates of birth are two patients, but a missing date speaks against nothing.
bool IsSamePatient(const ImagedPatient& a, const ImagedPatient& b);

// The place of the patient among those that are known. Who isn't yet comes last.
int JoinPatient(std::vector<ImagedPatient>& known, const ImagedPatient& patient);
