/*
 * Writes a disc of seven files made with pydicom and checks the DICOMDIR and the Patient.cd that
 * WriteDicomDir puts beside them. The fixture creates the files and registers them in list; a test
 * then calls WriteDicomDir on the disc's folder and reads the result back, the directory through
 * Python with dciodvfy and pydicom, the summary as raw bytes. A further file that is no image
 * takes part only in the tests that add it.
 */
#include "export/DicomDir.h"

#include "foundation/dicom/DicomObject.h"
#include "support/ConfigFiles.h"
#include "support/TestFiles.h"

#include <gtest/gtest.h>

namespace {

// Two patients with names in several character sets. Eva has three studies, and a report with a line break
// where none should be.
constexpr char kMakeDisc[] = R"(
import os, sys, pydicom
from pydicom.data import get_testdata_file
from pydicom.uid import ExplicitVRLittleEndian, generate_uid

def write(name, file, character_set, patient, study, **values):
    d = pydicom.dcmread(get_testdata_file(file))
    d.SpecificCharacterSet = character_set
    d.PatientName, d.PatientID = patient
    d.StudyInstanceUID, d.StudyDate = '1.2.3.' + study, study
    d.StudyTime, d.StudyID = '120000', study[:4]
    d.SeriesDate, d.SeriesTime = study, '120000'
    d.SOPInstanceUID = d.file_meta.MediaStorageSOPInstanceUID = generate_uid()
    for key, value in values.items():
        setattr(d, key, value)
    os.makedirs(os.path.dirname(sys.argv[1] + '/' + name), exist_ok=True)
    d.save_as(sys.argv[1] + '/' + name)

eva = 'M\u00fcller^Eva', '17'
ivan = '\u041f\u0435\u0442\u0440\u043e\u0432^\u0418\u0432\u0430\u043d', '4'
write('0/0/I0000000', 'CT_small.dcm', 'ISO_IR 100', eva, '20190101', InstanceNumber=10)
write('0/0/I0000001', 'CT_small.dcm', 'ISO_IR 100', eva, '20190101', InstanceNumber=9)
write('0/0/I0000002', 'MR_small.dcm', 'ISO_IR 192', ('M\u00dcLLER^EVA', '17'), '20210101',
    StudyDescription='Knee\r\n[Patient]', SeriesNumber=None)
write('0/1/I0000003', 'SC_rgb_rle_2frame.dcm', 'ISO_IR 144', ivan, '20200101')
write('0/1/I0000004', 'reportsi.dcm', 'ISO_IR 192', ivan, '20200101')
write('0/1/I0000005', 'test-SR.dcm', 'ISO_IR 100', eva, '20200101')
pdf = '1.2.840.10008.5.1.4.1.1.104.1'
d = pydicom.dcmread(get_testdata_file('CT_small.dcm'))
for tag in [e.tag for e in d if e.tag.group > 0x20 or e.tag.is_private]:
    del d[tag]
d.SOPClassUID = d.file_meta.MediaStorageSOPClassUID = pdf
d.SOPInstanceUID = d.file_meta.MediaStorageSOPInstanceUID = generate_uid()
d.Modality, d.PatientName, d.PatientID, d.StudyID = 'DOC', *eva, '1'
d.StudyInstanceUID, d.SeriesInstanceUID, d.DocumentTitle = '1.2.3.20190101', '1.2.3.5', 'Letter'
d.MIMETypeOfEncapsulatedDocument, d.EncapsulatedDocument = 'application/pdf', b'%PDF-1.4'
d.save_as(sys.argv[1] + '/0/1/I0000006')
)";

// Validator errors come first, with no line end of their own, so one error is enough to spoil the
// comparison. The script then follows the links between the patient records until an offset is 0,
// and compares where it ends with the last offset in the header. Names are upper-cased because
// Eva's files spell hers in two ways.
constexpr char kReadDisc[] = R"(
import subprocess, sys, pydicom
from pydicom.fileset import FileSet
path = sys.argv[1] + '/DICOMDIR'
check = subprocess.run(['dciodvfy', path], capture_output=True, text=True, errors='replace').stderr
print('\n'.join(line for line in check.splitlines() if line.startswith('Error')), end='')
directory = pydicom.dcmread(path)
next = {r.seq_item_tell: r.OffsetOfTheNextDirectoryRecord for r in directory.DirectoryRecordSequence}
last = directory.OffsetOfTheFirstDirectoryRecordOfTheRootDirectoryEntity
while next[last]:
    last = next[last]
print('the last patient', last == directory.OffsetOfTheLastDirectoryRecordOfTheRootDirectoryEntity)
for i in FileSet(path):
    d = i.load()
    same = d.SOPInstanceUID == i.SOPInstanceUID and d.SOPClassUID == i.SOPClassUID
    print(str(i.PatientName).upper(), i.StudyDate, i.DirectoryRecordType, '/'.join(i.ReferencedFileID), same)
)";

class DicomDir : public testing::Test
{
protected:
    DicomDir()
    {
        RunPython(kMakeDisc, {folder.path()});
        files.Write("broken", "this is no image");
        for (const char* name : {"0/0/I0000000", "0/0/I0000001", "0/0/I0000002", "0/1/I0000003",
                 "0/1/I0000004", "0/1/I0000005", "0/1/I0000006"})
            list.AddFile(folder.filePath(name));
    }

    // Must stay ahead of files, which is built from its path.
    QTemporaryDir folder;
    ConfigFiles files{folder.path()};
    TStoreImages list;
};

}

TEST_F(DicomDir, IsReadByOtherPrograms)
{
    // Known by its UIDs, it is only looked at now.
    list.AddFile(files.Path("broken"), "1.2", "1.2.3", "1.2.840.10008.1.2");
    // The second round writes over the files of the first, and both ways to store lengths must
    // read back alike.
    for (const bool explicitLengths : {true, false}) {
        const DicomDirResult result = WriteDicomDir(
            list, folder.path(), {.explicitLengths = explicitLengths, .institution = "Korvu, '"});
        EXPECT_EQ(result.unreadableFiles, QStringList(files.Path("broken")));
        // Both spellings of Eva make one patient, with the newest study first. In the study of
        // 2019 instance number 9 comes before 10, so I0000001 precedes I0000000; compared as text,
        // 10 would come first.
        const std::string expected =
            "the last patient True\n"
            "M\u00DCLLER^EVA 20210101 IMAGE 0/0/I0000002 True\n"
            "M\u00DCLLER^EVA 20200101 SR DOCUMENT 0/1/I0000005 True\n"
            "M\u00DCLLER^EVA 20190101 ENCAP DOC 0/1/I0000006 True\n"
            "M\u00DCLLER^EVA 20190101 IMAGE 0/0/I0000001 True\n"
            "M\u00DCLLER^EVA 20190101 IMAGE 0/0/I0000000 True\n"
            "\u041F\u0415\u0422\u0420\u041E\u0412^\u0418\u0412\u0410\u041D 20200101 IMAGE "
            "0/1/I0000003 True\n"
            "\u041F\u0415\u0422\u0420\u041E\u0412^\u0418\u0412\u0410\u041D 20200101 SR "
            "DOCUMENT 0/1/I0000004 True\n";
        EXPECT_EQ(RunPython(kReadDisc, {folder.path()}).toStdString(), expected);
    }
}

// Its entries stay within their sections, whatever an image says.
TEST_F(DicomDir, ComesWithASummary)
{
    WriteDicomDir(list, folder.path(), {.institution = "Korvu, '"});
    const QByteArray text = files.Read("Patient.cd");
    EXPECT_TRUE(text.startsWith("[CD]\r\nDate=")) << text.constData();
    // With two patients on the disc the patient section names a collection and leaves the rest
    // blank. The line break in the description has become two spaces, so its [Patient] can't begin
    // a second section.
    EXPECT_TRUE(text.contains("\r\nInstitut=Korvu, '\r\n[Patient]\r\nName=Patient Collection\r\nPreName=\r\n"
                              "Birth=\r\nID=\r\n[1]\r\nStudy=Knee  [Patient]\r\nDate=20210101\r\n"))
        << text.constData();

    TStoreImages one;
    one.AddFile(folder.filePath("0/0/I0000000"));
    WriteDicomDir(one, folder.path(), {.institution = ""});
    // With one patient the name is split at its caret. The umlaut is the single byte FC of
    // Latin-1.
    EXPECT_TRUE(
        files.Read("Patient.cd").contains("\r\nName=M\xFCller\r\nPreName=Eva\r\nBirth=\r\nID=17\r\n"));

    TStoreImages russian;
    russian.AddFile(folder.filePath("0/1/I0000003"));
    WriteDicomDir(russian, folder.path(), {.institution = ""});
    // Latin-1 has no Cyrillic letters, so this name is expected in UTF-8.
    EXPECT_TRUE(files.Read("Patient.cd").contains("\r\nName=\u041F\u0435\u0442\u0440\u043E\u0432\r\n"));
}

TEST_F(DicomDir, IsNotWrittenWithoutReadableFiles)
{
    TStoreImages broken;
    broken.AddFile(files.Path("broken"), "1.2", "1.2.3", "1.2.840.10008.1.2");
    const DicomDirResult result = WriteDicomDir(broken, folder.path(), {.institution = ""});
    // The text in the broken file has 16 characters: its size counts although it can't be read.
    EXPECT_EQ(result.size, 16);
    EXPECT_EQ(result.unreadableFiles.size(), 1);
    EXPECT_FALSE(QFile::exists(files.Path("DICOMDIR")));
    EXPECT_FALSE(QFile::exists(files.Path("Patient.cd")));
    EXPECT_EQ(WriteDicomDir({}, folder.path()).size, 0);
    // Files to list but no folder to write in is an error, unlike an empty list, which just gives
    // size 0.
    EXPECT_THROW(WriteDicomDir(list, files.Path("no folder")), Exception);
}
