// Images that were acquired, opened or edited become stored ones.
#pragma once

#include "export/DicomExporter.h"
#include "export/UidMapper.h"
#include "viewer/studies/ImageImport.h"
#include "viewer/views/StateFiles.h"

// What the user is asked before an image is stored.
enum class ImportDialog
{
    None,
    HeaderEditor,  // for scanned images
    DateAndComment // for pictures and frames of videos
};

class TDatabaseImporter : public IImageImporter
{
public:
    // Returns when nothing that the user has begun on the image would be missing in the stored one.
    using WaitForUser = std::function<void(const IDataItem&)>;

    // Images go into the database that is on display now, but for those that were acquired for another one.
    explicit TDatabaseImporter(ImportDialog dialog = ImportDialog::None, WaitForUser waitForUser = {});

    QString Import(const std::shared_ptr<IDataItem>& item) override;
    // What the user did to the image that was stored last since then.
    FilterSettings ChangesSince(const IViewItem& view) const;

private:
    // What is stored, and what goes beside it.
    struct Content
    {
        DicomExportResult image{};
        std::unique_ptr<TDataset> overrides{};
        bool isFromView = false;  // else the image was never on screen, and has the companions of its file
        bool isAsInFile = false;  // nothing has changed: the file itself can be stored
        FilterSettings changed{}; // settings that the user has changed
    };

    static QString DatabaseOf(const IDataItem& item);
    QString ImportAsShown(const std::shared_ptr<IDataItem>& item);
    Content TakeContent(const std::shared_ptr<IDataItem>& item);
    QString SeriesOfChanged(const IImageItem& image);
    QString Store(const IDataItem& item, const Content& content, const QString& file) const;

    const ImportDialog m_dialog;
    const WaitForUser m_waitForUser;
    TUidMapper m_series;
    FilterSettings m_stored; // the user's changes that were stored with the last image
};
