// Dates, times and values as the user reads them.
#pragma once

#include <QDateTime>
#include <QString>

// In the order that the user's language has, with the whole year: birth dates go back a century.
QString DateToDisplayText(QDate date);
QString DisplayDateFormat(); // as QLocale takes it
QString TimeToDisplayText(QTime time);

// What values of DICOM objects stand for, also in the forms of old files and programs. Invalid when they are
// no whole date or time.
QDate DateOfDicomText(const QString& dicomDate);
QTime TimeOfDicomText(const QString& dicomTime);

// Of values as DICOM objects hold them. Texts that are no whole date or time come back as they are, without
// the blanks around them.
QString DicomDateToDisplayText(const QString& dicomDate);
QString DicomTimeToDisplayText(const QString& dicomTime);

// With as many decimals as it has.
QString NumberToDisplayText(double number);
// A value of an image that is shown through a window of that width: whole, or with the decimals that tell a
// hundredth of the window.
QString ValueInWindowText(double value, double windowWidth);

QString ImageCountToDisplayText(std::size_t count); // "1 image", "12 images"

// As many lines as fit into a message, and how many more there are.
QString JoinFirst(const QStringList& lines);
