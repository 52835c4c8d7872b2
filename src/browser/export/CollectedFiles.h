// Stored images that leave the program together.
#pragma once

#include "browser/retrieves/LateImages.h"
#include "browser/sources/DicomSource.h"
#include "export/ImageFiles.h"
#include "foundation/texts/TextNumbers.h"
#include "interfaces/DataBase.h"
#include "network/services/StoreImages.h"

#include <QTemporaryDir>
#include <QWidget>

class QLabel;
class TDataSelector;
class TFileKeeper;

// Gathers one selection after the other and shows what it has, and how the images are to be exported.
class TCollectedFiles : public QWidget
{
    Q_OBJECT
public:
    TCollectedFiles(ProfilePair<DicomExportProfile>& profiles, bool hasCompanionFiles, text::Number title);
    ~TCollectedFiles() override;

    // To be asked before a selection of these patients is collected: while the list is for others, the user
    // may begin a new one, into which nothing comes of the former selections. False when he wants neither.
    bool BeginFor(const std::vector<ImagedPatient>& patients);
    // Takes the files of a retrieve (MoveTarget::Callback), in its thread. Temporary files, which may go at
    // any time, are copied.
    TImageCallback GetCollector(bool areTemporary = false);
    // Shows what has come. The user is told which files were missing.
    void RetrieveEnded(bool isComplete, MoveTarget target);
    // Notes studies that are listed as a whole, so that TakeLater finds what arrives of them.
    void Follow(const std::vector<OpenedStudy>& studies);
    // Adds what the image database has of them, each image once. False when nothing has come since.
    bool TakeLater();

    std::vector<ImageToExport> GetImages() const;
    const std::vector<ImagedPatient>& GetPatients() const { return m_patients; } // as they are shown
    std::int64_t GetSize() const { return m_size; }                              // bytes
    void SetSizeOfOthers(std::int64_t size); // of what goes along with the images
    const DicomExportProfile& GetProfile() const { return m_profiles.Selected(); }

    void Remove(const std::vector<ImageToExport>& images); // images that have come meanwhile stay
    void Clear() { Remove(GetImages()); }

Q_SIGNALS:
    void Changed();

private:
    QWidget* MakeProfiles(bool hasCompanionFiles);
    void Add(const ImageToExport& image, const QString& sopClassUID, const QString& transferSyntaxUID);
    void Drop(const QSet<QString>& fileNames);
    void ShowImages();
    void ShowSize();

    ProfilePair<DicomExportProfile>& m_profiles;
    std::shared_ptr<TFileKeeper> m_keeper;
    TStoreImages m_files;
    std::vector<ImagedPatient> m_patients;
    std::vector<ImagedPatient> m_begunFor; // whose images the user has selected
    std::vector<OpenedStudy> m_studies;
    QSet<QString> m_known; // UIDs of the images of these studies
    QStringList m_missing;
    std::int64_t m_size = 0;
    std::int64_t m_sizeOfOthers = 0;
    bool m_isBeingShown = false;
    bool m_isOutdated = false;       // the directory on display lacks files that have come since
    const QTemporaryDir m_directory; // for the DICOMDIR that is shown
    TDataSelector* m_list;
    QLabel* m_count;
};
