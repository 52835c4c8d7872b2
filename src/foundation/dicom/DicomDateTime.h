// Dates and times as DICOM writes them: DA "20240131", TM "123045.5", DT "20240131123045.123456+0100".
#pragma once

#include "platform/Exception.h"

#include <QDateTime>

// A text that is no date or time. Impossible values, like the 30th of February, raise EConvertError.
class EDicomDateTimeException : public EAbort
{
    using EAbort::EAbort;
};

// Empty for an invalid date or time. Fractions of a second are dropped.
QString DateToDicomDate(const QDate& date);
QString TimeToDicomTime(const QTime& time);
QString DateTimeToDicomDateTime(const QDateTime& dateTime);

// These read the values of elements, also in the forms 2024.01.31 and 12:30:45 of old files. Time zones are
// ignored.
QDate DicomDateToDate(QStringView text);
QTime DicomTimeToTime(QStringView text);
QDateTime DicomDateTimeToDateTime(QStringView text);

// Reads a typed text: every character is checked, and parts of the time may be missing.
QDateTime LooseDicomDateTimeToDateTime(QStringView text);
QTime LooseDicomTimeToTime(QStringView text);
