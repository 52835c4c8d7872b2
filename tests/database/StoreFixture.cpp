/*
 * Writes small DICOM images, puts them into an image store over the test's own database, and reads
 * back what can be found there. TestImage makes the file, Store hands it over and returns its new
 * place, and Find runs one search in two ways that must agree. An exception from the store passes
 * through to the test.
 */
#include "database/StoreFixture.h"

#include "database/store/FindStatement.h"
#include "foundation/dicom/DicomObject.h"

#include <QDirIterator>

namespace {

}

void TestImage::Write(const QString& fileName) const
{
    TDicomObject object;
    object.SetTransferSyntax(syntax::ExplicitLittleEndian);
    TDataset& data = object.Data();
    data.SetString(tag::SpecificCharacterSet, "ISO_IR 192");
    data.SetString(tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.2");
    data.SetString(tag::SOPInstanceUID, instance);
    data.SetString(tag::PatientName, patientName);
    data.SetString(tag::PatientID, patientID);
    data.SetString(tag::StudyInstanceUID, study);
    data.SetString(tag::SeriesInstanceUID, series);
    data.SetString(tag::Modality, "CT");
    data.SetInt(tag::Rows, 16);
    data.SetInt(tag::Columns, 8);
    for (const auto& [tag, value] : others)
        data.SetString(tag, value);
    // At two bytes for a pixel, 16 rows of 8 columns take 256 bytes.
    if (hasPixels)
        data.Put(TElement::CreateFromData(tag::PixelData, QByteArray(256, '\0'), VR::OW));
    object.SaveToFile(fileName);
}

QString StoreFixture::Store(const TestImage& image)
{
    // Each call overwrites this file, so only the stored copy is of use afterwards.
    const QString source = m_folder.filePath("source.dcm");
    image.Write(source);
    const auto store = m_store.OpenStore(m_file);
    store->Store(source);
    return store->GetResult().storagePath;
}

QStringList StoreFixture::Find(
    const QString& level, const std::vector<std::pair<DicomTag, QString>>& request, int depth)
{
    TDataset asked;
    asked.SetString(tag::SpecificCharacterSet, "ISO_IR 192");
    asked.SetString(tag::QueryRetrieveLevel, level);
    for (const auto& [tag, value] : request) {
        // Group 0x7927 gets its VR here and not from the dictionary. An empty StudyState is left
        // out of the query, though show still lists it in the answer.
        const VR vr = TagGroup(tag) == 0x7927 ? VR::LO : DicomDictVR(tag);
        if (tag != tag::StudyState)
            asked.Put(TElement::CreateFromString(tag, value, vr));
        else if (!value.isEmpty())
            asked.Put(TElement::CreateFromInteger(tag, value.toInt(), VR::SL));
    }

    const auto show = [&request](const TDataset& answer) {
        QStringList values;
        for (const auto& [tag, value] : request)
            values << answer.GetString(tag);
        return values.join('/');
    };
    QStringList answers;
    const auto find = m_store.CreateFind([this] { ++m_limitReached; });
    find->SetOnResponse([&](TDataset& answer, bool&) { answers << show(answer); });
    find->Execute(vkPatientView, depth, asked);

    // Where the conditions hold for many rows, the search begins elsewhere. It finds the same.
    const char* const levels[] = {"PATIENT", "STUDY", "SERIES", "IMAGE"};
    // The position is cast to ImageLevel, so the names must keep the order of that enum.
    const auto place = std::ranges::find(levels, level) - levels;
    const TFindStatement statement(static_cast<ImageLevel>(place), asked);
    // While the limit was never reached, one row more than was found is asked for, so that a
    // surplus one would show. Otherwise it is exactly the number found.
    TSqlQuery query(GetConnection(), statement.Text(int(answers.size()) + (m_limitReached == 0)));
    statement.BindTo(query);
    QStringList sameAnswers;
    for (query.Exec(); query.Next();)
        sameAnswers << show(*statement.ReadAnswer(query));
    EXPECT_EQ(sameAnswers, answers);
    return answers;
}

QStringList StoreFixture::StoredFiles() const
{
    QStringList files;
    for (const QString& folder : {m_application->GetPicDir(), m_application->GetSmallPicDir()}) {
        QDirIterator walk(folder, QDir::Files, QDirIterator::Subdirectories);
        while (walk.hasNext())
            files << QFileInfo(walk.next()).fileName();
        // Run once after each folder, this takes away at most one such file for each of them.
        files.removeOne("PictureFolder.txt");
    }
    files.sort();
    return files;
}
