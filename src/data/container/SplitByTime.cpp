/*
 * Cuts a series wherever the time between successive images exceeds a limit. SplitByTime sorts the
 * series first and takes one time per image in that order; PartStarts turns the times into cut
 * positions. An index therefore means the same image in the times, the starts and the series until
 * the first part is moved out.
 */
#include "data/container/SplitByTime.h"

#include "data/container/PatientTree.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/dicom/Tag.h"
#include "foundation/services/Log.h"

namespace {

constexpr qint64 kDay = 24 * 60 * 60;

// Invalid when the text is missing or no date or time.
template <class Value> Value Read(const TDataset& data, DicomTag tag, Value (*parse)(QStringView))
{
    // A value that can't be read or parsed counts as missing, so one malformed image doesn't stop
    // the split.
    try {
        const QString text = data.GetString(tag);
        return text.isEmpty() ? Value() : parse(text);
    } catch (const std::exception&) {
        return {};
    }
}

ImageTime TimeOf(const TInstance& instance)
{
    const TDataset* data = DatasetOf(instance.GetDataItem().get());
    if (!data)
        return {};
    const ImageTime content{
        Read(*data, tag::ContentDate, DicomDateToDate), Read(*data, tag::ContentTime, DicomTimeToTime)};
    // Date and time stay a pair from one source: a content time without its date is still taken,
    // and PauseBetween then goes by the time alone.
    if (content.time.isValid())
        return content;
    return {Read(*data, tag::AcquisitionDate, DicomDateToDate),
        Read(*data, tag::AcquisitionTime, DicomTimeToTime)};
}

// Without dates a pause is taken to be shorter than half a day, so that midnight is none.
qint64 PauseBetween(const ImageTime& a, const ImageTime& b)
{
    if (a.date.isValid() && b.date.isValid())
        return std::abs(QDateTime(a.date, a.time, Qt::UTC).msecsTo(QDateTime(b.date, b.time, Qt::UTC)))
            / 1000;
    const qint64 seconds = std::abs(a.time.msecsTo(b.time)) / 1000;
    // From 23:59:50 to 00:00:10 the plain difference is 86380 seconds; the way over midnight, 20
    // seconds, is smaller and counts.
    return std::min(seconds, kDay - seconds);
}

void Log(const QString& text)
{
    LogMessage(QStringLiteral("Split Serie"), QStringLiteral("Application"), text, LogLevel::Information);
}

void LogTimes(std::span<const ImageTime> times, std::span<const int> starts)
{
    const ImageTime* previous = nullptr;
    for (int i = 0; i < std::ssize(times); ++i) {
        if (std::ranges::find(starts, i) != starts.end())
            Log(QStringLiteral("--> New Serie created..."));
        QString text = QStringLiteral("Image[%1].ImageTime: %2").arg(i).arg(times[i].time.toString());
        if (previous && times[i].time.isValid())
            text += QStringLiteral(" --> Diff: %1 seconds").arg(PauseBetween(*previous, times[i]));
        Log(text);
        // Moves on as in PartStarts, so the logged differences are the ones compared there.
        if (times[i].time.isValid())
            previous = &times[i];
    }
}

}

std::vector<int> PartStarts(std::span<const ImageTime> times, int limitSeconds)
{
    std::vector<int> starts;
    const ImageTime* previous = nullptr;
    for (int i = 0; i < std::ssize(times); ++i) {
        if (!times[i].time.isValid())
            continue;
        // Pauses are cut to whole seconds: 60.9 seconds doesn't exceed a limit of 60.
        if (previous && PauseBetween(*previous, times[i]) > limitSeconds)
            starts.push_back(i);
        previous = &times[i];
    }
    return starts;
}

std::vector<std::shared_ptr<TSeries>> SplitByTime(TSeries& series, int limitSeconds)
{
    if (series.GetCount() < 2)
        return {};
    Log(QStringLiteral("started... (Max. Diff = %1)").arg(limitSeconds));
    series.SortByInstanceNumber();
    std::vector<ImageTime> times;
    for (const auto& instance : series.GetReadAccess())
        times.push_back(TimeOf(*instance));
    std::vector<int> starts = PartStarts(times, limitSeconds);
    LogTimes(times, starts);

    // What is left moves up to the place of the part that went.
    std::vector<std::shared_ptr<TSeries>> parts;
    // The end closes the last part. Without pauses it is the sole entry, and the loop doesn't run.
    starts.push_back(static_cast<int>(times.size()));
    // With 10 images and starts 4 and 7, the first turn takes 4 to 6; the former 7 to 9 then stand
    // at 4 to 6 and go next.
    for (std::size_t i = 0; i + 1 < starts.size(); ++i)
        parts.push_back(series.SplitSeries(starts[0], starts[0] + starts[i + 1] - starts[i] - 1));
    Log(QStringLiteral("complete"));
    return parts;
}
