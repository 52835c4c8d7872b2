#include "print/parameters/Placeholders.h"

namespace {

constexpr Placeholder kPlaceholders[] = {
    {"Patient Name", "%PATIENTNAME%"},
    {"Patient ID", "%PATIENTID%"},
    {"Patient Birth Date", "%PATIENTBIRTHDATE%"},
    {"Accession Number", "%ACCESSIONNR%"},
    {"Patient Birth Time", "%PATIENTBIRTHTIME%"},
    {"Patient Sex", "%PATIENTSEX%"},
    {"Patient Comments", "%PATIENTCOMMENTS%"},
    {"Study ID", "%STUDYID%"},
    {"Study UID", "%STUDYIUID%"},
    {"Study Date", "%STUDYDATE%"},
    {"Study Time", "%STUDYTIME%"},
    {"Study Description", "%STUDYDESCRIPTION%"},
    {"Reading Physician", "%READINGPHYSICIAN%"},
    {"Referring Physician", "%REFERRINGPHYSICIAN%"},
    {"Date", "%DATE%"},
    {"Time", "%TIME%"},
    {"Modality AE Title", "%MODALITYAETITLE%"},
    {"Page Number", "%PAGENUMBER%"},
};

}

std::span<const Placeholder> GetPlaceholders()
{
    return kPlaceholders;
}
