/*
 * Loads a folder of generated DICOM files through the real data loader and compares what the
 * container announces with what was written. SliceFolder writes the files and keeps a list of the
 * good ones, Queue hands them to the loader under one common action, and Announced collects the
 * instances as they arrive. The test waits for the action to finish, compares order and counts,
 * then starts a second load and leaves it unfinished. At the end no pixel memory may be left.
 */
#include "data/codecs/PictureFormats.h"
#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/items/DicomDataFactory.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/PluginServices.h"
#include "support/TestFiles.h"
#include "support/WaitFor.h"

#include <QCoreApplication>
#include <QFile>

#include <gtest/gtest.h>

namespace {

// Slices of three patients and several series, stored in several ways. Some are broken, some are there twice.
class SliceFolder
{
public:
    explicit SliceFolder(int count)
    {
        std::vector<std::unique_ptr<TDicomObject>> sources;
        for (const char* name :
            {"CT_small.dcm", "MR_small.dcm", "MR_small_jp2klossless.dcm", "SC_rgb_jpeg_dcmtk.dcm"}) {
            sources.push_back(std::make_unique<TDicomObject>());
            sources.back()->LoadFromFile(PydicomFile(name));
        }
        for (int i = 0; i < count; ++i) {
            // The name has to be in the list before the file is written, since the branches below
            // and MakeSlice look it up by number.
            files << m_folder.filePath(QString::number(i));
            // File 7 is 7000 bytes of "x", file 13 the first 1000 bytes of file 12, and file 21 a
            // full copy of file 20. The files have to be written in ascending order, as the last
            // two read their predecessor, which is a good slice in both cases. None of the three
            // kinds gets into slices.
            if (i % 50 == 7)
                Write(files[i], QByteArray(1000 * i, 'x'));
            else if (i % 50 == 13)
                Write(files[i], Read(files[i - 1]).left(1000)); // the header is cut
            else if (i % 50 == 21)
                Write(files[i], Read(files[i - 1]));
            else
                MakeSlice(*sources[i % sources.size()], i);
        }
    }

    QStringList files;
    QStringList slices; // patient and instance of each good one, in order

private:
    // Changes the source in place and saves it, so each tag that has to differ must be set anew on
    // every call. The series UID isn't touched: slices from one source keep the one it came with.
    // Slice 4 becomes patient 1, study 1.2.1, instance 1.2.3.4.
    void MakeSlice(TDicomObject& source, int number)
    {
        const QString patient = QString::number(number % 3);
        const QString uid = QStringLiteral("1.2.3.%1").arg(number);
        TDataset& data = source.Data();
        data.SetString(tag::PatientID, patient);
        data.SetString(tag::PatientName, patient);
        data.SetString(tag::StudyInstanceUID, "1.2." + patient);
        data.SetString(tag::SOPInstanceUID, uid);
        source.SaveToFile(files[number]);
        // Announced joins patient and instance in the same form; the two have to stay alike for
        // the comparison to work.
        slices << patient + ' ' + uid;
    }
    static void Write(const QString& name, const QByteArray& content)
    {
        QFile file(name);
        if (!file.open(QFile::WriteOnly) || file.write(content) != content.size())
            ADD_FAILURE() << "can't write " << qPrintable(name);
    }
    static QByteArray Read(const QString& name)
    {
        QFile file(name);
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    }

    // Deletes the folder when it is destroyed, so a SliceFolder has to outlive the reading of its
    // files.
    QTemporaryDir m_folder;
};

// The action is made for the whole list before the first file is queued, so it can't look finished
// after only a part of them.
std::shared_ptr<TLoadAction> Queue(const QStringList& files, IDataLoader& loader)
{
    const auto action = TLoadAction::CreateForFiles(files);
    for (const QString& file : files)
        loader.Load({.fileName = file, .action = action, .loaded = true});
    return action;
}

struct Announced : IDataContainerEvents
{
    QStringList instances;
    void InstanceAdded(const std::shared_ptr<TInstance>& instance, int index) override
    {
        // By the time of the report the instance must already hang in its series at the index
        // told.
        EXPECT_EQ(instance->GetSeries()->Get(index), instance);
        const TDicomIdfrs identifiers = instance->GetIdentifiers();
        instances << identifiers.GetPatientID() + ' ' + identifiers.GetSOPInstanceUID();
    }
};

}

TEST(LoadFolder, RealFilesAreAnnouncedInOrderAndTheBrokenOnesCounted)
{
    RegisterCodecFactories();
    RegisterDicomDataFactory();
    {
        // An unset or unreadable variable gives 0, which falls back to 300 files. The inner block
        // makes the folder, the container and the subscription go away before the memory is
        // checked.
        const SliceFolder folder(qEnvironmentVariableIntValue("KORVU_SLICES") ?: 300);
        TDataContainer2 container;
        Announced announced;
        const Subscription subscription = container.AddEventSink(&announced);
        const auto action = Queue(folder.files, container.GetDataLoader());
        // The counts and the list of instances are complete only when nothing is pending any more.
        EXPECT_TRUE(WaitFor([&] { return !action->IsPending(); }));

        EXPECT_EQ(announced.instances, folder.slices);
        EXPECT_EQ(action->GetLoadedCount(), folder.slices.size());
        // Copies count as failed too. Of 300 files, 6 are junk, 6 are cut and 6 are copies, which
        // leaves 282 loaded and 18 failed.
        EXPECT_EQ(action->GetFailedCount(), folder.files.size() - folder.slices.size());
        EXPECT_EQ(container.GetPatientsList().GetCount(), 3);

        // Closed in the middle.
        container.GetPatientsList().ClearAll();
        // Nobody waits for this action. The block ends once the first patient shows, so the
        // container is destroyed while files may still be queued.
        Queue(folder.files, container.GetDataLoader());
        EXPECT_TRUE(WaitFor([&] { return container.GetPatientsList().GetCount() > 0; }));
    }
    EXPECT_EQ(TPixelBlock::TotalBytes(), 0);
    TPluginServices::Instance().Shutdown();
}
