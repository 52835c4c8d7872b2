// Dates, times and values as the user reads them.
#pragma once

#include <QDateTime>
#include <QString>

// Day, month and year stand in the order of the user's language. The year is whole, as birth dates go back a
// century.
QString DateToDisplayText(QDate date);
QString DisplayDateFormat(); // as QLocale takes it
QString TimeToDisplayText(QTime time);

// What values of DICOM objects stand for, also in the forms of old files and programs. Invalid when they are
// no whole date or time.
QDate DateOfDicomText(const QString& dicomDate);
QTime TimeOfDicomText(const QString& dicomTime);

// These take values as DICOM objects hold them. A text that is no whole date or time comes back as it is,
// without the blanks around it.
QString DicomDateToDisplayText(const QString& dicomDate);
QString DicomTimeToDisplayText(const QString& dicomTime);

// The text has as many decimals as the number.
QString NumberToDisplayText(double number);
// A value of an image that is shown through a window of that width: whole, or with the decimals that tell a
// hundredth of the window.
QString ValueInWindowText(double value, double windowWidth);

QString ImageCountToDisplayText(std::size_t count); // "1 image", "12 images"

// A text of a file, disc or node as a tool tip. Qt takes one that has tags for a page, and loads what it
// names.
QString ToolTipText(const QString& text);

// Joins as many lines as fit into a message, and tells how many more there are.
QString JoinFirst(const QStringList& lines);
