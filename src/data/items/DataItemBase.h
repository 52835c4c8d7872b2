// What every loaded file has in common.
#pragma once

#include "data/items/SmallPic.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "interfaces/DataItem.h"

#include <mutex>

// Keeps the texts, the marks and the thumbnail of an item. Base is IDataItem or a class that adds to it.
// Loaders, windows and the filter thread use one item at once, so all of it may be read and set from any
// thread.
template <class Base> class TDataItemBase : public Base, public TSmallPic
{
public:
    // Whatever follows the identity goes on to Base, as the frame count does for images.
    template <class... Arguments>
    explicit TDataItemBase(const QString& fileName, const ItemIdentity& identity, Arguments&&... arguments)
        : Base(std::forward<Arguments>(arguments)...)
        , m_fileName(fileName)
        , m_identity(identity)
        , m_pictureFolder(PictureFolderFor(fileName))
    {
    }

    QString GetFileName() const override { return Read(m_fileName); }
    // The picture folder doesn't follow: it stays the one found for the name given to the
    // constructor.
    void SetFileName(const QString& name) override { Write(m_fileName, name); }

    QString GetPatientName() const override { return Read(m_identity.patientName); }
    QString GetPatientID() const override { return Read(m_identity.patientID); }
    QString GetStudyInstanceUID() const override { return Read(m_identity.studyInstanceUID); }
    // For images this is the key that GetSeriesKey forms under the splitting rules, so it may
    // differ from the UID in the file, which TDicomImageObject keeps separately.
    QString GetSeriesInstanceUID() const override { return Read(m_identity.seriesInstanceUID); }
    void SetSeriesInstanceUID(const QString& key) override { Write(m_identity.seriesInstanceUID, key); }
    QString GetSOPInstanceUID() const override { return Read(m_identity.sopInstanceUID); }

    bool GetLoaded() const override { return Read(m_loaded); }
    void SetLoaded(bool loaded) override { Write(m_loaded, loaded); }
    DataItemOptions GetOptions() const override { return Read(m_options); }
    void SetOptions(DataItemOptions options) override { Write(m_options, options); }
    std::any& UserValue() override { return m_userValue; } // belongs to those who use it
    std::any GetOwnerLink() const override { return Read(m_ownerLink); }
    void SetOwnerLink(std::any link) override { Write(m_ownerLink, link); }

    // A reference and no copy, so the caller changes the settings of the item itself.
    IDataItem::ViewSettings& LastViewSettings() override { return m_lastViewSettings; }
    // Needs no lock, as the field is const.
    QString GetPictureFolder() const override { return m_pictureFolder; }

    std::shared_ptr<IFullPath> GetFullPath() const override { return Read(m_fullPath); }
    void SetFullPath(std::shared_ptr<IFullPath> path) override { Write(m_fullPath, path); }
    QDateTime GetStudyDate() const override { return Read(m_studyDate); }
    void SetStudyDate(const QDateTime& date) override { Write(m_studyDate, date); }
    QString GetStudyRelation() const override { return Read(m_studyRelation); }
    void SetStudyRelation(const QString& relation) override { Write(m_studyRelation, relation); }

protected:
    // Both fields are set directly under one lock, so no read falls between the new name and the
    // new ID. Calling Write here would lock the same std::mutex twice in one thread, which it
    // doesn't allow.
    void SetPatient(const QString& name, const QString& id)
    {
        const std::lock_guard lock(m_mutex);
        m_identity.patientName = name;
        m_identity.patientID = id;
    }

private:
    // Answers a copy that is made before the guard releases the lock. A reference would let the
    // caller read the field while another thread writes it.
    template <class T> T Read(const T& field) const
    {
        const std::lock_guard lock(m_mutex);
        return field;
    }
    // The former value may be destroyed here with the lock still held. What an owner link or a
    // path runs in its destructor must therefore not call back into this item.
    template <class T> void Write(T& field, const T& value)
    {
        const std::lock_guard lock(m_mutex);
        field = value;
    }

    // Mutable, as the const getters lock it too.
    mutable std::mutex m_mutex;
    QString m_fileName;
    ItemIdentity m_identity;
    // An item counts as loaded until SetLoaded says otherwise.
    bool m_loaded = true;
    DataItemOptions m_options;
    std::any m_userValue;
    std::any m_ownerLink;
    IDataItem::ViewSettings m_lastViewSettings;
    const QString m_pictureFolder;
    std::shared_ptr<IFullPath> m_fullPath;
    QDateTime m_studyDate;
    QString m_studyRelation;
};
