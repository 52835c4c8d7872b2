#pragma once

#include "export/AgreedPatients.h"
#include "export/ImageFiles.h"

#include <QDate>

class TExportRun;

struct TPatientMediumOptions
{
    DicomExportProfile profile;
    bool copyCDFolder = false;                // the viewer with all that belongs to it
    std::vector<ImagedPatient> patients = {}; // the user has chosen images of theirs
};

// The patients whose images are on a disc.
struct PatientsOnMedium
{
    QString names;   // the names of all, as the user reads them
    QDate birthDate; // empty when there are several patients
    std::vector<ImagedPatient> all = {};
};

// Puts together what a patient gets on a disc: his images, their directory, and a viewer.
class TPatientMediumImageBuilder
{
public:
    explicit TPatientMediumImageBuilder(const TPatientMediumOptions& options)
        : m_options(options)
    {
    }

    // To be called in the thread of the run, which is told of images that are missing. Asks the user when
    // some belong to others than he has chosen. Raises when there is no image at all, and when the rest can't
    // be written. The viewer goes into a folder of its own when one is named.
    PatientsOnMedium Build(TExportRun& run, const std::vector<ImageToExport>& images, const QString& folder,
        const QString& viewerFolder = {}) const;

    // The viewer that can go along; empty when there is none.
    static QString GetCDFolder();

private:
    const TPatientMediumOptions m_options;
};

// Puts what both folders hold into one archive, which any computer opens. The images are encrypted, and
// changed for that; the viewer, if there is one, isn't. Raises when it fails, and EAbort when the run was
// cancelled.
void PackMediumFolder(const TExportRun& run, const QString& images, const QString& viewer,
    const QString& archive, const QString& password);
