#pragma once

#include "frame/config/ExportOptions.h"

#include <array>

struct BitmapExportProfile
{
    int id = 0;
    QString name;
    BitmapExportOptions options;
};

struct DicomExportProfile
{
    int id = 0;
    QString name;
    DicomExportOptions options;
    bool withCompanionFiles = false; // view settings and measurements go beside each image
};

// Two profiles, one of which is in force.
template <class Profile> struct ProfilePair
{
    std::array<Profile, 2> profiles;
    int selected = 1; // 1 or 2

    const Profile& Selected() const { return profiles[selected == 2]; }
};

// What of an image's view is taken over when it is stored.
struct ImportProfile
{
    bool preprocessingFilter = false;
    bool standardFilter = false;
    bool mirrorRotate = false;
};
DicomExportOptions MakeDicomExportOptions(const ImportProfile& profile);

// The built-in profiles of all exports. Dialogs change which one of a pair is in force; that lasts as long as
// the program runs.
class TExportProfiles
{
public:
    TExportProfiles();

    BitmapExportProfile FocusedImageExport;
    BitmapExportProfile WordImageExport;
    BitmapExportProfile EMailImageExport;
    BitmapExportProfile AviExport;
    ProfilePair<BitmapExportProfile> BitmapPairA; // pictures of e-mails
    ProfilePair<BitmapExportProfile> BitmapPairB; // the image export

    ProfilePair<DicomExportProfile> DicomPairA; // sending, DICOM e-mails
    ProfilePair<DicomExportProfile> DicomPairB; // the image export
    ProfilePair<DicomExportProfile> DicomPairC; // patient media

    ImportProfile ImportProfile1; // of scanned images
    ImportProfile ImportProfile2; // of all others
};

TExportProfiles& ExportProfiles();
