/*
 * Stores print jobs as single binary files and reads them back: a fixed record, the session's
 * dataset behind its size, then the films, each with its images behind it. TFilmSessionWriter
 * locks a file under an unfinished name and appends to it until Finish renames it; without Finish
 * its destructor removes the file. ReadPrintJob walks the whole structure but leaves pixels on
 * disk, noting the offset and size that ReadPixels needs. WritePrintJobRecord replaces the record
 * in place, and RemoveJobImages swaps the films for empty ones. Writing and reading functions
 * mirror each other, so a layout change must be made in both.
 */
#include "print/film/PrintJobFile.h"

#include "foundation/dicom/DicomObject.h"
#include "foundation/files/CommitFile.h"
#include "network/messages/DicomStream.h"
#include "platform/AnsiText.h"
#include "platform/Exception.h"

#include <QBuffer>
#include <QDir>
#include <QtEndian>

#include <bit>
#include <cerrno>
#include <sys/file.h>

namespace {

const QByteArray kUtf8Mark = "\xEF\xBB\xBF";
// The last field ends here: 778 + 33 = 811. Films lie behind the record, so another size would
// make existing files unreadable.
constexpr int kRecordSize = 811;
constexpr int kMostImages = 199;
// The first byte of an annotation tells how its length and characters are stored: one length byte
// behind this type, four behind the other two.
constexpr char kShortText = 6;
constexpr char kLongText = 12;
constexpr char kUtf8Text = 20;

// Where the texts of the record lie; each ends with a zero byte.
struct TextField
{
    QString PrintJobRecord::*text;
    int offset;
    // Counts the closing zero byte, so a field of 128 holds at most 127 bytes of text.
    int size;
};
constexpr TextField kTextFields[] = {
    {&PrintJobRecord::label, 0, 128},
    {&PrintJobRecord::patientName, 128, 128},
    {&PrintJobRecord::patientID, 256, 128},
    {&PrintJobRecord::printJobID, 522, 128},
    {&PrintJobRecord::printJobUID, 650, 128},
    {&PrintJobRecord::executionStatusInfo, 778, 33},
};
// The creation time takes the eight bytes 384 to 391, right before the state byte.
constexpr int kCreatedPlace = 384;
constexpr int kStatePlace = 392;

// Day zero of the stored times. They are a double that counts days, with the time of day as the
// fraction.
const QDateTime kFirstDay(QDate(1899, 12, 30), QTime(0, 0), Qt::UTC);
constexpr double kMsPerDay = 24 * 60 * 60 * 1000;

// Counts local time as if it were UTC, so that no day lacks an hour.
double ToDays(const QDateTime& time)
{
    // Noon on 1 January 1900 gives 2.5: two whole days since 30 December 1899 and a half.
    return kFirstDay.msecsTo(QDateTime(time.date(), time.time(), Qt::UTC)) / kMsPerDay;
}

QDateTime FromDays(double days)
{
    // Rounding to whole milliseconds takes away the small error that the fraction of a day brings.
    // The result gets the same date and clock time again, now as local time.
    const QDateTime time = kFirstDay.addMSecs(std::llround(days * kMsPerDay));
    return {time.date(), time.time()};
}

// The text in Windows-1252; or in UTF-8 behind its mark, if it has other characters.
QByteArray FieldBytes(const QString& text, int size)
{
    // A text that is too long is cut, not refused. The mark takes three bytes of the room, so a
    // field of 33 leaves 29 bytes for UTF-8. Characters are chopped from the text before it is
    // encoded, as a cut through the bytes could split one of them.
    if (FitsAnsi(text))
        return TextToAnsi(text).left(size);
    QString fitting = text;
    while (fitting.toUtf8().size() > size - kUtf8Mark.size())
        fitting.chop(1);
    return kUtf8Mark + fitting.toUtf8();
}

QString FieldText(const QByteArray& field)
{
    // The constructor from a plain pointer stops at the first zero byte, which drops the padding
    // behind the text.
    const QByteArray bytes(field.constData()); // up to the zero byte
    return bytes.startsWith(kUtf8Mark) ? QString::fromUtf8(bytes.mid(kUtf8Mark.size())) : AnsiToText(bytes);
}

template <class Number> QByteArray ToBytes(Number value)
{
    QByteArray bytes(sizeof value, '\0');
    qToLittleEndian(value, bytes.data());
    return bytes;
}

QByteArray RecordBytes(const PrintJobRecord& record)
{
    // Starting from zeros ends each text and fills the bytes that no field covers.
    QByteArray bytes(kRecordSize, '\0');
    for (const TextField& field : kTextFields) {
        const QByteArray text = FieldBytes(record.*field.text, field.size - 1);
        bytes.replace(field.offset, text.size(), text);
    }
    // The double's bits travel as an integer, so that the byte order is the same on each machine.
    bytes.replace(kCreatedPlace, sizeof(double), ToBytes(std::bit_cast<quint64>(ToDays(record.created))));
    bytes[kStatePlace] = static_cast<char>(record.state);
    return bytes;
}

PrintJobRecord ParseRecord(const QByteArray& bytes)
{
    PrintJobRecord record;
    for (const TextField& field : kTextFields)
        record.*field.text = FieldText(bytes.mid(field.offset, field.size));
    record.created =
        FromDays(std::bit_cast<double>(qFromLittleEndian<quint64>(bytes.data() + kCreatedPlace)));
    // The top bit is ignored and unknown values become Failed: 0x83 is read as 3, while 0xC8
    // leaves 72 and is limited. This keeps the state within the names of PrintJobStateName.
    record.state = static_cast<PrintJobState>(std::min<int>(
        static_cast<std::uint8_t>(bytes[kStatePlace]) & 0x7F, static_cast<int>(PrintJobState::Failed)));
    return record;
}

QByteArray DatasetBytes(TDataset& dataset)
{
    // An empty dataset has no bytes at all, so only a size of zero stands for it. ReadDataset
    // skips parsing in that case.
    if (dataset.GetCount() == 0)
        return {};
    QBuffer buffer;
    buffer.open(QIODevice::WriteOnly);
    WriteDataset(dataset, QLatin1String(syntax::ExplicitLittleEndian), buffer, {.noGroupLengths = true});
    return buffer.data();
}

QByteArray AnnotationBytes(const QString& text)
{
    if (!FitsAnsi(text))
        return kUtf8Text + ToBytes(static_cast<quint32>(text.toUtf8().size())) + text.toUtf8();
    const QByteArray characters = TextToAnsi(text);
    // One length byte reaches up to 255. "ABC" becomes 6, 3 and its letters; a text of 300
    // characters becomes 12, the four bytes 2C 01 00 00 and its characters.
    if (characters.size() <= 255)
        return kShortText + QByteArray(1, static_cast<char>(characters.size())) + characters;
    return kLongText + ToBytes(static_cast<quint32>(characters.size())) + characters;
}

QByteArray SizedBytes(TDataset& dataset)
{
    const QByteArray data = DatasetBytes(dataset);
    return ToBytes(static_cast<quint32>(data.size())) + data;
}

// The count lies between the dataset's size and the dataset itself, so its place doesn't depend on
// how long the dataset is.
constexpr int kImageCountPlace = 4; // in the bytes of a film

// A film that has no images yet.
QByteArray FilmBytes(TDataset& film, const FilmTexts& annotations)
{
    QByteArray bytes = SizedBytes(film);
    bytes.insert(kImageCountPlace, ToBytes(static_cast<quint32>(0)));
    // The number of texts isn't stored. The reader takes as many as a film's annotations have, so
    // even an empty text must be written, as the bytes 6 and 0.
    for (const QString& text : annotations)
        bytes += AnnotationBytes(text);
    return bytes;
}

[[noreturn]] void FailDamaged(const QFile& file)
{
    throw EStreamError(QStringLiteral("The print job %1 is damaged.").arg(file.fileName()));
}

// Reads the pieces of a job. Raises when a length goes beyond the end of the file.
class JobReader
{
public:
    explicit JobReader(const QString& fileName)
        : m_file(fileName)
    {
        if (!m_file.open(QFile::ReadOnly))
            throw EInOutError(
                QStringLiteral("Can't read the file %1: %2").arg(fileName, m_file.errorString()));
    }

    bool AtEnd() const { return m_file.atEnd(); }
    qint64 GetPlace() const { return m_file.pos(); }
    QByteArray Read(qint64 size)
    {
        // The length is compared with the rest of the file before anything is read, so a damaged
        // one can't ask for gigabytes of memory.
        const QByteArray bytes = size <= m_file.size() - m_file.pos() ? m_file.read(size) : QByteArray();
        if (bytes.size() != size)
            FailDamaged(m_file);
        return bytes;
    }
    std::uint32_t ReadNumber() { return qFromLittleEndian<quint32>(Read(4).constData()); }
    std::unique_ptr<TDataset> ReadDataset(std::uint32_t size)
    {
        QBuffer buffer;
        buffer.setData(Read(size));
        buffer.open(QIODevice::ReadOnly);
        TDicomObject object;
        if (size > 0)
            object.LoadFromStream(buffer, {.transferSyntax = QLatin1String(syntax::ExplicitLittleEndian)});
        // The object ends with this function, so the caller gets a copy of its data.
        return object.Data().Clone();
    }
    QString ReadAnnotation()
    {
        // The type has to be read in a statement of its own, as it decides how many bytes the
        // length takes. The cast keeps a short length such as 200 from turning negative.
        const char type = Read(1)[0];
        const QByteArray text =
            Read(type == kShortText ? static_cast<std::uint8_t>(Read(1)[0]) : ReadNumber());
        return type == kUtf8Text ? QString::fromUtf8(text) : AnsiToText(text);
    }
    TImageBox ReadImageBox()
    {
        TImageBox image;
        image.data = ReadDataset(ReadNumber());
        image.size = ReadNumber();
        // Only the place of the pixels is kept, and the reader jumps over them. The size is
        // checked first because a seek beyond the end of a file can succeed.
        image.offset = m_file.pos();
        if (image.size > m_file.size() - image.offset || !m_file.seek(image.offset + image.size))
            FailDamaged(m_file);
        return image;
    }
    TFilmBox ReadFilmBox()
    {
        // Both numbers come before the dataset, as FilmBytes puts them.
        const std::uint32_t size = ReadNumber();
        const std::uint32_t imageCount = ReadNumber();
        TFilmBox film;
        film.data = ReadDataset(size);
        for (QString& text : film.annotations)
            text = ReadAnnotation();
        // A count of 199 is still taken; 200 counts as damage.
        if (imageCount > kMostImages)
            FailDamaged(m_file);
        for (std::uint32_t i = 0; i < imageCount; ++i)
            film.images.push_back(ReadImageBox());
        return film;
    }

private:
    QFile m_file;
};

}

QString PrintJobStateName(PrintJobState state)
{
    // The state's value is the index, so the names must stay in the order of the enumeration.
    constexpr const char* kNames[] = {"QUEUED", "SENDING", "PENDING", "PRINTING", "DONE", "FAILED"};
    return QString::fromLatin1(kNames[static_cast<int>(state)]);
}

TFilmSessionWriter::TFilmSessionWriter(const QString& folder)
{
    QDir().mkpath(folder);
    // No number is used twice: another program may still know the deleted job that had it.
    for (qint64 number = QDateTime::currentMSecsSinceEpoch() / 10;; ++number) {
        // Counts steps of 10 ms as ten hexadecimal digits: 1700000000000 ms gives 2794CA2400. If
        // the number is taken, the loop goes on to the next one.
        m_record.label = QStringLiteral("%1").arg(number, 10, 16, QChar(u'0')).toUpper();
        m_name = folder + u'/' + m_record.label;
        m_file.setFileName(m_name + kUnfinishedJobExtension);
        if (QFile::exists(m_name + kPrintJobExtension))
            continue;
        // Without a buffer each write tells at once whether the disk has taken it.
        if (m_file.open(QFile::ReadWrite | QFile::NewOnly | QFile::Unbuffered)) {
            // The lock tells other programs that somebody still writes. One that has it removes the file just
            // now, as one that was left; or it has done so.
            const bool isOurs = flock(m_file.handle(), LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
            // Another program may have finished one of this number since.
            if (isOurs && QFile::exists(m_file.fileName()) && !QFile::exists(m_name + kPrintJobExtension))
                break;
            // This closes the file as well, so that setFileName can give it the next number.
            m_file.remove();
        } else if (!m_file.exists())
            throw EInOutError(
                QStringLiteral("Can't write the file %1: %2").arg(m_file.fileName(), m_file.errorString()));
    }
    m_session.SetString(tag::FilmSessionLabel, m_record.label);
}

TFilmSessionWriter::~TFilmSessionWriter()
{
    // Finish closes the file when it has succeeded. One that is still open was given up or has
    // failed, and goes.
    if (!m_file.isOpen())
        return;
    m_file.close();
    QFile::remove(m_file.fileName()); // QFile doesn't remove an open file whose rest a full disk doesn't take
}

// Has to be called before the first film, because the record is written together with it. The same
// holds for SetStudies and the session.
void TFilmSessionWriter::SetPatient(const QString& name, const QString& id)
{
    m_record.patientName = name;
    m_record.patientID = id;
}

void TFilmSessionWriter::SetStudies(const QStringList& uids)
{
    m_session.SetString(tag::StudyInstanceUID, uids.join(u'\\'));
}

void TFilmSessionWriter::WriteFilmBox(TDataset& filmBox, const FilmTexts& annotations)
{
    if (m_file.pos() == 0)
        Write(RecordBytes(m_record) + SizedBytes(m_session));
    // For a film that starts at byte 1000 the count lies at 1004. WriteImageBox comes back to this
    // place after each image.
    m_countPlace = m_file.pos() + kImageCountPlace;
    m_imageCount = 0;
    Write(FilmBytes(filmBox, annotations));
}

void TFilmSessionWriter::WriteImageBox(TDataset& imageBox, QByteArrayView pixels)
{
    // Zero means that no film was begun; a real count lies behind the record and so is never at 0.
    if (m_countPlace == 0)
        throw Exception(QStringLiteral("FilmBox not created!"));
    Write(SizedBytes(imageBox));
    Write(ToBytes(static_cast<quint32>(pixels.size())));
    Write(pixels);
    // The count is raised only when the image is completely written, so it never includes a
    // partial one. Then the position returns to the end, where the next piece belongs.
    const qint64 end = m_file.pos();
    Require(m_file.seek(m_countPlace));
    Write(ToBytes(++m_imageCount));
    Require(m_file.seek(end));
}

QString TFilmSessionWriter::Finish()
{
    const QString name = m_name + kPrintJobExtension;
    // The data must be on the disk before the file gets its final name, or a crash could leave a
    // finished job with missing content. The lock is held until the file is closed after that.
    Require(fsync(m_file.handle()) == 0 && QFile::rename(m_file.fileName(), name));
    m_file.close();
    return name;
}

void TFilmSessionWriter::Write(QByteArrayView bytes)
{
    Require(WriteWhole(m_file, bytes));
}

void TFilmSessionWriter::Require(bool isDone) const
{
    if (!isDone)
        throw EInOutError(
            QStringLiteral("Can't write the file %1: %2").arg(m_file.fileName(), m_file.errorString()));
}

PrintJobContent ReadPrintJob(const QString& fileName)
{
    JobReader reader(fileName);
    PrintJobContent job;
    job.record = ParseRecord(reader.Read(kRecordSize));
    job.session = reader.ReadDataset(reader.ReadNumber());
    job.studies = job.session->GetString(tag::StudyInstanceUID).split(u'\\', Qt::SkipEmptyParts);
    job.session->Remove(tag::StudyInstanceUID); // no printer knows it
    // RemoveJobImages cuts the file here, which keeps the record and the session with its studies.
    job.filmsPlace = reader.GetPlace();
    while (!reader.AtEnd())
        job.films.push_back(reader.ReadFilmBox());
    return job;
}

bool PrintJobContent::HasImages() const
{
    return std::ranges::any_of(films, [](const TFilmBox& film) { return !film.images.empty(); });
}

// The record has a fixed size, so it is overwritten without moving the films, and offsets read
// earlier stay valid. A job that was deleted meanwhile isn't created again but raises.
void WritePrintJobRecord(const QString& fileName, const PrintJobRecord& record)
{
    const QByteArray bytes = RecordBytes(record);
    QFile file(fileName);
    if (!file.open(QFile::ReadWrite | QFile::ExistingOnly) || file.write(bytes) != bytes.size()
        || !file.flush())
        throw EInOutError(QStringLiteral("Can't write the file %1: %2").arg(fileName, file.errorString()));
}

// The image must come from ReadPrintJob for the same file, with its films unchanged since; fewer
// bytes than noted count as damage.
QByteArray ReadPixels(const QString& fileName, const TImageBox& image)
{
    QFile file(fileName);
    if (!file.open(QFile::ReadOnly) || !file.seek(image.offset))
        throw EInOutError(QStringLiteral("Can't read the file %1: %2").arg(fileName, file.errorString()));
    const QByteArray pixels = file.read(image.size);
    if (pixels.size() != image.size)
        FailDamaged(file);
    return pixels;
}

void RemoveJobImages(const QString& fileName)
{
    const PrintJobContent job = ReadPrintJob(fileName);
    TDataset film;
    // As many films as before, but without attributes, texts or images, so the job keeps its
    // number of films.
    const QByteArray films = FilmBytes(film, {}).repeated(static_cast<qsizetype>(job.films.size()));
    QFile file(fileName);
    // The file is whole after each step: a session without films is a job, too.
    if (!file.open(QFile::ReadWrite | QFile::ExistingOnly | QFile::Unbuffered) || !file.resize(job.filmsPlace)
        || !file.seek(job.filmsPlace))
        throw EInOutError(QStringLiteral("Can't write the file %1: %2").arg(fileName, file.errorString()));
    // Films written only in part would make the job unreadable, so they are cut off again.
    if (file.write(films) != films.size())
        file.resize(job.filmsPlace);
}

void RemoveUnfinishedJobs(const QString& folder)
{
    const QDir dir(folder);
    for (const QString& name : dir.entryList({u'*' + kUnfinishedJobExtension}, QDir::Files)) {
        QFile file(dir.filePath(name));
        // A writer holds this lock as long as its file is unfinished, so getting it means that
        // nobody writes any more. The attempt doesn't wait, and a file that is still in use stays.
        if (file.open(QFile::ReadOnly) && flock(file.handle(), LOCK_EX | LOCK_NB) == 0)
            file.remove();
    }
}
