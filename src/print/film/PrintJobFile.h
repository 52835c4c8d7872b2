// Films that wait for their printer, as files.
#pragma once

#include "foundation/dicom/Dataset.h"

#include <QDateTime>
#include <QFile>

#include <array>

// The file holds the number of the state.
enum class PrintJobState : std::uint8_t
{
    Queued,
    Sending,
    Pending, // the printer has taken it, and tells how it goes on
    Printing,
    Done,
    Failed
};
QString PrintJobStateName(PrintJobState state); // "QUEUED"

// What changes while a job waits and is printed, and what the list of jobs shows. It stands at the start of
// the file, which has room for 127 characters of each text.
struct PrintJobRecord
{
    QString label;
    QString patientName;
    QString patientID;
    QDateTime created = QDateTime::currentDateTime();
    PrintJobState state = PrintJobState::Queued;
    QString printJobID; // both given by the printer
    QString printJobUID;
    // Why it failed, or what the printer has done otherwise than it was asked to; 32 characters are kept.
    QString executionStatusInfo;

    bool operator==(const PrintJobRecord&) const = default;
};

using FilmTexts = std::array<QString, 6>;
inline constexpr int kLongestFilmText = 64; // characters that printers take

// Writes the file of a job image by image. Before Finish no printer takes it for a job, and it is removed
// together with this object.
class TFilmSessionWriter
{
public:
    // The job is called by the first free number of the folder, which is made when it isn't there.
    explicit TFilmSessionWriter(const QString& folder);
    ~TFilmSessionWriter();
    TFilmSessionWriter(const TFilmSessionWriter&) = delete;
    TFilmSessionWriter& operator=(const TFilmSessionWriter&) = delete;

    // To be called before the first film box is written.
    void SetPatient(const QString& name, const QString& id);
    void SetStudies(const QStringList& uids); // of the images
    TDataset& Session() { return m_session; }

    void WriteFilmBox(TDataset& filmBox, const FilmTexts& annotations);
    void WriteImageBox(TDataset& imageBox, QByteArrayView pixels);

    // Makes the file a job, and answers its name.
    QString Finish();

private:
    void Write(QByteArrayView bytes);
    void Require(bool isDone) const; // raises the file's error unless isDone

    PrintJobRecord m_record;
    TDataset m_session;
    QString m_name; // without extension
    QFile m_file;
    qint64 m_countPlace = 0; // where the file has the image count of the current film
    std::uint32_t m_imageCount = 0;
};

struct TImageBox
{
    std::unique_ptr<TDataset> data;
    qint64 offset = 0; // of the pixels in the file
    qint64 size = 0;
};
struct TFilmBox
{
    std::unique_ptr<TDataset> data;
    FilmTexts annotations;
    std::vector<TImageBox> images;
};
struct PrintJobContent
{
    PrintJobRecord record;
    std::unique_ptr<TDataset> session;
    QStringList studies;   // UIDs of those that the films show; former versions have noted none
    qint64 filmsPlace = 0; // where the films begin in the file
    std::vector<TFilmBox> films;

    bool HasImages() const;
};

// Raises EStreamError for a file that is no whole job.
PrintJobContent ReadPrintJob(const QString& fileName);
void WritePrintJobRecord(const QString& fileName, const PrintJobRecord& record);
QByteArray ReadPixels(const QString& fileName, const TImageBox& image);

// Leaves what the list of jobs shows. That works on a full disk, too; only the number of films may get lost
// there. The job can't be printed any more.
void RemoveJobImages(const QString& fileName);

// Removes what killed programs had begun to write.
void RemoveUnfinishedJobs(const QString& folder);

inline constexpr QLatin1String kPrintJobExtension(".pj");
inline constexpr QLatin1String kUnfinishedJobExtension(".part");
