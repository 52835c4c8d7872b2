// A workstation with a database of its own, and a node that takes images.
#pragma once

#include "database/StoreFixture.h"
#include "foundation/dicom/DicomObject.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "frame/config/folders/DatabasePreferences.h"
#include "network/services/StorageReceiver.h"
#include "routing/queue/JobQueue.h"
#include "support/WaitFor.h"

// Sets up a workstation on a database file of its own and a receiving node in the same process,
// for tests that send images. The constructor fills the global settings and starts the node; the
// destructor stops it and empties these settings again. Tests put images into the database with
// Store, address an order to the node with JobFor and compare what came with Received. Through
// m_answer a test decides how the node answers an image.
class QueueFixture : public StoreFixture
{
protected:
    QueueFixture()
    {
        DBPreferences().DBFile = m_file;
        DBPreferences().PicFolder = m_folder.path();
        DicomserviceConfig().ServerAeTitle = "READER";
        QDir().mkpath(m_application->GetTempDir());
        m_settings.port = ReceiverSettings::kAnyFreePort;
        m_settings.temporaryFolder = m_peerFolder.path();
        m_peer.Start(m_settings);
    }
    ~QueueFixture() override
    {
        // The node's handler works with members of this fixture, so it is stopped while they still
        // exist.
        m_peer.Stop();
        DicomserviceConfig().ServerAeTitle = QString();
        DBPreferences().DBFile = QString();
        DBPreferences().PicFolder = QString();
    }

    // With pixels: half an image isn't sent.
    static void Write(const TestImage& image, const QString& fileName)
    {
        image.Write(fileName);
        TDicomObject object;
        object.LoadFromFile(fileName);
        const std::pair<DicomTag, int> shape[] = {{tag::SamplesPerPixel, 1}, {tag::Rows, 8},
            {tag::Columns, 8}, {tag::BitsAllocated, 16}, {tag::BitsStored, 16}, {tag::HighBit, 15},
            {tag::PixelRepresentation, 0}};
        for (const auto& [tag, value] : shape)
            object.Data().SetInt(tag, value);
        object.Data().SetString(tag::PhotometricInterpretation, "MONOCHROME2");
        // 8 x 8 pixels of 2 bytes make 128 bytes, as the rows, columns and allocated bits above
        // announce.
        object.Data().Put(TElement::CreateFromData(tag::PixelData, QByteArray(8 * 8 * 2, '\1'), VR::OW));
        object.SaveToFile(fileName);
    }
    TUIDSet Store(const TestImage& image)
    {
        const QString source = m_folder.filePath("source.dcm");
        Write(image, source);
        const auto store = m_store.OpenStore(m_file);
        store->Store(source);
        return store->GetResult();
    }

    TSendJobRequest JobFor(const TImageKeys& images) const
    {
        return {.images = images,
            .priority = "MED",
            .aeTitle = "PEER",
            .host = "127.0.0.1",
            .port = m_peer.GetPort(),
            .retries = 3};
    }
    // LoadJobs lists the newest job first, so the last entry is the oldest one. There has to be at
    // least one job.
    TSendJob FirstJob() const { return LoadJobs(m_file).back(); }
    // What the peer has, sorted.
    QStringList Received()
    {
        const std::lock_guard lock(m_mutex);
        QStringList received = m_received;
        received.sort();
        return received;
    }

    QTemporaryDir m_peerFolder;
    ReceiverSettings m_settings;
    std::mutex m_mutex;
    QStringList m_received;                                    // SOP Instance UIDs
    std::function<StoreStatus(const ReceivedImage&)> m_answer; // by default the peer takes everything
    // Declared last, so it is destroyed before the mutex and the list that its handler uses. The
    // handler calls m_answer before it locks, because the answers of some tests lock m_mutex
    // themselves, and a std::mutex can't be locked twice by one thread.
    TStorageReceiver m_peer{[this](const ReceivedImage& image) {
        const StoreStatus status = m_answer ? m_answer(image) : StoreStatus::Success;
        const std::lock_guard lock(m_mutex);
        if (status == StoreStatus::Success)
            m_received << image.sopInstanceUID;
        return status;
    }};
};
