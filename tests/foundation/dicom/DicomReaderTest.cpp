#include "foundation/dicom/DicomObject.h"

#include "foundation/dicom/DicomDump.h"
#include "support/TestFiles.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

TEST(DicomReader, ReadsRealFilesLikePydicom)
{
    const QStringList files = PydicomFiles() + SampleFiles();
    auto expected = DumpWithPydicom(files);
    QStringList refused;
    QStringList damaged;
    for (const QString& file : files) {
        TDicomObject object;
        try {
            object.LoadFromFile(file);
        } catch (const EDicomException&) {
            refused << QFileInfo(file).fileName();
            continue;
        }
        const QStringList dump = Dump(object);
        if (object.IsComplete()) {
            EXPECT_EQ(dump.join('\n').toStdString(), expected[file].join('\n').toStdString())
                << file.toStdString();
            continue;
        }
        damaged << QFileInfo(file).fileName();
        for (const QString& line : dump)
            EXPECT_TRUE(expected[file].contains(line)) << file.toStdString() << ": " << line.toStdString();
    }
    // Texts, a packed file, and one that begins with a stray byte.
    EXPECT_THAT(refused,
        testing::UnorderedElementsAre("README", "no_meta.dcm", "rtplan.dump", "rtstruct.dump", "test1.json",
            "test_PN.json", "zipMR.gz"));
    // The third lacks 24 bytes in its middle; deflated objects are not supported.
    EXPECT_THAT(damaged,
        testing::UnorderedElementsAre(
            "MR_truncated.dcm", "rtplan_truncated.dcm", "DICOMDIR-nooffset", "image_dfl.dcm"));
}
