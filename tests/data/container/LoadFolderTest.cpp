#include "data/codecs/CodecFactories.h"
#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/items/DicomDataFactory.h"
#include "foundation/services/PluginServices.h"
#include "support/TestFiles.h"

#include <QCoreApplication>

#include <gtest/gtest.h>

namespace {

// Makes a folder of slices of several patients and series, and tells of each file in order: its patient and
// instance, or that it is broken or there twice.
constexpr char kMakeFolder[] = R"(
import shutil, sys, pydicom
folder, count = sys.argv[1], int(sys.argv[2])
sources = [pydicom.dcmread(name) for name in sys.argv[3:]]
for i in range(count):
    name = '%s/%05d' % (folder, i)
    if i % 50 == 7: open(name, 'wb').write(b'no image at all' * i)
    elif i % 50 == 13: open(name, 'wb').write(open('%s/%05d' % (folder, i - 1), 'rb').read()[:1000])
    elif i % 50 == 21: shutil.copy('%s/%05d' % (folder, i - 1), name)
    else:
        ds = sources[i % len(sources)]
        ds.PatientID = ds.PatientName = 'P%d' % (i % 3)
        ds.StudyInstanceUID, ds.SeriesInstanceUID = '1.2.%d' % (i % 3), '1.2.%d.%d' % (i % 3, i % len(sources))
        ds.SOPInstanceUID = ds.file_meta.MediaStorageSOPInstanceUID = '1.2.3.%d' % i
        ds.save_as(name)
    print({7: 'broken', 13: 'broken', 21: 'twice'}.get(i % 50, '%d 1.2.3.%d' % (i % 3, i)))
)";

struct Folder
{
    explicit Folder(int count)
    {
        const QStringList sources{PydicomFile("CT_small.dcm"), PydicomFile("MR_small.dcm"),
            PydicomFile("MR_small_jp2klossless.dcm"), PydicomFile("SC_rgb_jpeg_dcmtk.dcm")};
        const QStringList arguments = QStringList{folder.path(), QString::number(count)} + sources;
        contents = QString(RunPython(kMakeFolder, arguments)).split('\n', Qt::SkipEmptyParts);
    }
    std::shared_ptr<TLoadAction> Queue(IDataLoader& loader) const
    {
        const auto action = TLoadAction::CreateForFiles({});
        action->SetExpectedCount(static_cast<int>(contents.size()));
        for (qsizetype i = 0; i < contents.size(); ++i)
            loader.Load({.fileName = folder.filePath(QStringLiteral("%1").arg(i, 5, 10, QLatin1Char('0'))),
                .action = action,
                .loaded = true});
        return action;
    }

    QTemporaryDir folder;
    QStringList contents;
};

struct Announced : IDataContainerEvents
{
    QStringList instances;
    void InstanceAdded(const std::shared_ptr<TInstance>& instance, int index) override
    {
        EXPECT_EQ(instance->GetSeries()->Get(index), instance);
        const TDicomIdfrs identifiers = instance->GetIdentifiers();
        instances << identifiers.GetPatientID().mid(1) + ' ' + identifiers.GetSOPInstanceUID();
    }
};

}

TEST(LoadFolder, RealFilesAreAnnouncedInOrderAndTheBrokenOnesCounted)
{
    RegisterCodecFactories();
    RegisterDicomDataFactory();
    {
        const Folder folder(qEnvironmentVariableIntValue("KORVU_SLICES") ?: 300);
        TDataContainer2 container;
        Announced announced;
        container.AddEventSink(&announced);
        const auto action = folder.Queue(container.GetDataLoader());
        while (action->IsPending())
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        container.RemoveEventSink(&announced);

        const QStringList good = folder.contents.filter(QStringLiteral(" "));
        EXPECT_EQ(announced.instances, good);
        EXPECT_EQ(action->GetLoadedCount(), good.size());
        EXPECT_EQ(action->GetFailedCount(), folder.contents.size() - good.size());
        EXPECT_EQ(container.GetPatientsList().GetCount(), 3);

        // Closed in the middle.
        container.GetPatientsList().ClearAll();
        folder.Queue(container.GetDataLoader());
        while (container.GetPatientsList().GetCount() == 0)
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    }
    EXPECT_EQ(TPixelBlock::TotalBytes(), 0);
    TPluginServices::Instance().Shutdown();
}
