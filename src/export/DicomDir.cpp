#include "export/DicomDir.h"

#include "export/DirectoryRecords.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/dicom/DicomUID.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/services/Log.h"
#include "interfaces/DataItem.h"
#include "platform/Exception.h"
#include "platform/ParallelRows.h"

#include <QBuffer>
#include <QDate>
#include <QDir>

#include <limits>

namespace {

constexpr int kFilesAtOnce = 256;

// A record of the directory with the records below it.
struct Node
{
    using Place = std::tuple<QString, std::int64_t, std::int64_t, QString, QString>;

    QString key; // objects with the same key belong to the record
    Place place; // the order among its neighbours
    std::unique_ptr<TDataset> record;
    std::vector<Node> children{};
};

// The UID by which a study or series is known. Records of other levels have none here.
QString KeyOf(const TDataset& object, RecordLevel level)
{
    switch (level) {
    case RecordLevel::Study:
        return object.GetString(tag::StudyInstanceUID);
    case RecordLevel::Series:
        return object.GetString(tag::SeriesInstanceUID);
    default:
        return {};
    }
}

// By what records of one level are sorted. A number that can't be read counts as 0.
Node::Place PlaceOf(const TDataset& object, RecordLevel level)
{
    switch (level) {
    case RecordLevel::Patient:
        return {object.GetString(tag::PatientName).toUpper(), 0, 0, {}, {}};
    case RecordLevel::Study:
        return {object.GetString(tag::StudyDate), 0, 0, object.GetString(tag::StudyTime), {}};
    case RecordLevel::Series:
        return {object.GetString(tag::SeriesDate), object.GetInt(tag::SeriesNumber),
            object.GetInt(tag::AcquisitionNumber), object.GetString(tag::AcquisitionTime),
            object.GetString(tag::SeriesTime)};
    default:
        return {{}, object.GetInt(tag::InstanceNumber), 0, {}, {}};
    }
}

Node MakeNode(const TDataset& object, RecordLevel level, const QString& key = {})
{
    return {key, PlaceOf(object, level), MakeDirectoryRecord(object, level)};
}

class Directory
{
public:
    void AddFile(const TDicomObject& object, const QString& fileID)
    {
        const TDataset& data = object.Data();
        std::vector<Node>* nodes = &m_patients;
        for (const RecordLevel level : {RecordLevel::Patient, RecordLevel::Study, RecordLevel::Series}) {
            const QString key = level == RecordLevel::Patient
                ? QString::number(JoinStudy(m_studies, PatientOf(data)))
                : KeyOf(data, level);
            auto node = std::ranges::find(*nodes, key, &Node::key);
            if (node == nodes->end())
                node = nodes->insert(nodes->end(), MakeNode(data, level, key));
            nodes = &node->children;
        }
        TDataset& record = *nodes->emplace_back(MakeNode(data, RecordLevel::File)).record;
        record.SetString(tag::ReferencedFileID, fileID);
        record.SetString(tag::ReferencedSOPClassUIDInFile, data.GetString(tag::SOPClassUID));
        record.SetString(tag::ReferencedSOPInstanceUIDInFile, data.GetString(tag::SOPInstanceUID));
        record.SetString(tag::ReferencedTransferSyntaxUIDInFile, object.GetTransferSyntax());
    }

    bool IsEmpty() const { return m_patients.empty(); }

    // To be called when all files are listed: the last image may tell whose a study is.
    void Sort()
    {
        JoinPatients();
        SortNodes(m_patients);
        for (Node& patient : m_patients)
            std::ranges::reverse(patient.children); // the newest study first
    }

    const std::vector<Node>& Patients() const { return m_patients; }
    const std::vector<ImagedPatient>& PatientNames() const { return m_names; }

    // Writes the file. The directory hands over its records, and is empty afterwards.
    void Save(const QString& fileName, TDicomObject& object, const DicomWriteOptions& options)
    {
        std::vector<Links> links;
        TDataset& data = object.Data();
        AppendRecords(data.MakeSequence(tag::DirectoryRecordSequence), std::exchange(m_patients, {}), links);

        // Records name each other by their places in the file, which a first draft of it tells.
        QBuffer draft;
        draft.open(QIODevice::ReadWrite);
        object.SaveToStreamAs(draft, QLatin1String(syntax::ExplicitLittleEndian), options);
        draft.seek(0);
        TDicomObject written;
        written.LoadFromStream(draft);
        const TSequence& records = *written.Data().GetSequence(tag::DirectoryRecordSequence);
        const auto placeOf = [&](int record) {
            return record < 0 ? 0 : std::int64_t(records.GetItem(record).GetFilePosition());
        };
        int lastRoot = 0;
        for (int i = 0; i < records.GetCount(); ++i) {
            records.GetItem(i).SetInt(tag::OffsetOfTheNextDirectoryRecord, placeOf(links[i].next));
            records.GetItem(i).SetInt(
                tag::OffsetOfReferencedLowerLevelDirectoryEntity, placeOf(links[i].lower));
            if (links[lastRoot].next == i)
                lastRoot = i;
        }
        written.Data().SetInt(tag::OffsetOfTheFirstDirectoryRecordOfTheRootDirectoryEntity, placeOf(0));
        written.Data().SetInt(tag::OffsetOfTheLastDirectoryRecordOfTheRootDirectoryEntity, placeOf(lastRoot));
        written.SaveToFileAs(fileName, QLatin1String(syntax::ExplicitLittleEndian), options);
    }

private:
    // The numbers of the records that a record names; -1 for none.
    struct Links
    {
        int next = -1;
        int lower = -1;
    };

    // Appends each record, followed by those below it. Answers the number of the first one.
    static int AppendRecords(TSequence& records, std::vector<Node> nodes, std::vector<Links>& links)
    {
        const int first = records.GetCount();
        int previous = -1;
        for (Node& node : nodes) {
            const int record = records.GetCount();
            if (previous >= 0)
                links[previous].next = record;
            previous = record;
            node.record->SetInt(tag::OffsetOfTheNextDirectoryRecord, 0);
            node.record->SetInt(tag::OffsetOfReferencedLowerLevelDirectoryEntity, 0);
            records.Add(std::move(node.record));
            links.emplace_back();
            const int lower = AppendRecords(records, std::move(node.children), links);
            links[record].lower = lower;
        }
        return nodes.empty() ? -1 : first;
    }

    void JoinPatients()
    {
        std::vector<Node> patients;
        for (std::size_t i = 0; i < m_patients.size(); ++i) {
            const std::size_t place = JoinPatient(m_names, m_studies[i]);
            if (place == patients.size())
                patients.push_back(std::move(m_patients[i]));
            else
                std::ranges::move(m_patients[i].children, std::back_inserter(patients[place].children));
        }
        m_patients = std::move(patients);
    }

    static void SortNodes(std::vector<Node>& nodes)
    {
        std::ranges::stable_sort(nodes, {}, &Node::place);
        for (Node& node : nodes)
            SortNodes(node.children);
    }

    std::vector<Node> m_patients;
    std::vector<ImagedPatient> m_studies; // a study's place in this list is the key of its patient's node
    std::vector<ImagedPatient> m_names;   // each patient once
};

// The name of the file in a directory: its path from the folder.
QString FileIDOf(const QDir& folder, const QString& path)
{
    return folder.relativeFilePath(path).replace(u'/', u'\\');
}

// Null when the file can't be read, and when it has no UID by which others could name it.
std::unique_ptr<TDicomObject> ReadHeader(const QString& path)
{
    try {
        auto object = std::make_unique<TDicomObject>();
        object->LoadFromFile(path);
        const TDataset& data = object->Data();
        const bool isNamed = data.HasValue(tag::SOPClassUID) && data.HasValue(tag::SOPInstanceUID);
        return isNamed ? std::move(object) : nullptr;
    } catch (const std::exception& error) {
        LogWarning(QStringLiteral("DICOMDIR"), path + ": " + QString::fromUtf8(error.what()));
        return nullptr;
    }
}

// Reads a number of files at once, and releases their headers before it reads the next ones.
Directory ReadFiles(const TStoreImages& files, const QDir& folder, DicomDirResult& result)
{
    Directory directory;
    std::vector<std::unique_ptr<TDicomObject>> headers;
    for (int first = 0; first < files.GetCount(); first += kFilesAtOnce) {
        headers.resize(std::min(files.GetCount() - first, kFilesAtOnce));
        const int count = static_cast<int>(headers.size());
        ForRowBands(count, std::numeric_limits<int>::max(), [&](int begin, int end) {
            for (int i = begin; i < end; ++i)
                headers[i] = ReadHeader(files.GetFilePath(first + i));
        });
        for (int i = 0; i < count; ++i) {
            const QString path = files.GetFilePath(first + i);
            result.size += GetFileSize64(path);
            if (headers[i])
                directory.AddFile(*headers[i], FileIDOf(folder, path));
            else
                result.unreadableFiles << path;
        }
    }
    directory.Sort();
    return directory;
}

// Line breaks are taken out of the value: what follows one could begin a section of its own.
QString Line(const char* key, const QString& value)
{
    return QLatin1String(key) + u'=' + OneLine(value);
}

QStringList DescribePatient(const std::vector<Node>& patients)
{
    if (patients.size() > 1)
        return {"Name=Patient Collection", "PreName=", "Birth=", "ID="};
    const TDataset& patient = *patients.front().record;
    const QString name = patient.GetString(tag::PatientName);
    return {Line("Name", name.section(u'^', 0, 0)), Line("PreName", name.section(u'^', 1)),
        Line("Birth", patient.GetString(tag::PatientBirthDate)),
        Line("ID", patient.GetString(tag::PatientID))};
}

QStringList MakeSummary(const std::vector<Node>& patients, const QString& institution)
{
    QStringList lines{"[CD]", Line("Date", QDate::currentDate().toString(QStringLiteral("yyyyMMdd"))),
        Line("Institut", institution), "[Patient]"};
    lines << DescribePatient(patients);
    int number = 0;
    for (const Node& patient : patients)
        for (const Node& study : patient.children) {
            const TDataset& data = *study.record;
            lines << QStringLiteral("[%1]").arg(++number)
                  << Line("Study", data.GetString(tag::StudyDescription))
                  << Line("Date", data.GetString(tag::StudyDate))
                  << Line("AccessionNumber", data.GetString(tag::AccessionNumber))
                  << Line("Physician", data.GetString(tag::ReferringPhysicianName));
        }
    return lines;
}

// Writes the summary for people. When that fails it is only logged: a disc is complete without it.
void SaveSummary(const QString& fileName, const QStringList& lines)
{
    try {
        WriteTextFile(fileName, lines);
    } catch (const Exception& error) {
        LogWarning(QStringLiteral("DICOMDIR"), error.Message());
    }
}

void DescribeFileSet(TDicomObject& object, const QDir& folder, const DicomDirOptions& options)
{
    TDataset& data = object.Data();
    data.SetString(tag::MediaStorageSOPClassUID, QStringLiteral("1.2.840.10008.1.3.10"));
    data.SetString(tag::MediaStorageSOPInstanceUID, NewDicomUID());
    data.SetString(
        tag::FileSetID, options.fileSetID.isEmpty() ? QStringLiteral("CAR97CD") : options.fileSetID);
    if (!options.descriptorFile.isEmpty()) {
        const QString& characterSet = options.descriptorCharacterSet;
        data.SetString(
            tag::FileSetDescriptorFileID, FileIDOf(folder, folder.absoluteFilePath(options.descriptorFile)));
        data.SetString(tag::SpecificCharacterSetOfFileSetDescriptorFile,
            characterSet.isEmpty() ? QStringLiteral("ISO_IR 100") : characterSet);
    }
    data.SetInt(tag::OffsetOfTheFirstDirectoryRecordOfTheRootDirectoryEntity, 0);
    data.SetInt(tag::OffsetOfTheLastDirectoryRecordOfTheRootDirectoryEntity, 0);
    data.SetInt(tag::FileSetConsistencyFlag, 0);
}

}

DicomDirResult WriteDicomDir(const TStoreImages& files, const QString& folder, const DicomDirOptions& options)
{
    const QDir target(QDir(folder).absolutePath());
    DicomDirResult result;
    Directory directory = ReadFiles(files, target, result);
    if (directory.IsEmpty())
        return result;
    result.patients = directory.PatientNames();

    const QStringList summary =
        options.institution ? MakeSummary(directory.Patients(), *options.institution) : QStringList();
    TDicomObject object;
    DescribeFileSet(object, target, options);
    const QString fileName = target.filePath(QStringLiteral("DICOMDIR"));
    directory.Save(fileName, object,
        {.groupLengths = false,
            .undefinedSequenceLengths = !options.explicitLengths,
            .undefinedItemLengths = !options.explicitLengths});
    result.size += GetFileSize64(fileName);
    if (!summary.isEmpty())
        SaveSummary(target.filePath(QStringLiteral("Patient.cd")), summary);
    return result;
}
