// What the dialogs for new images have in common.
#pragma once

#include <QDateTime>

class IDataItem;
class QFormLayout;
class QLabel;
class QWidget;

// Whose image it is
void AddPatientLines(QFormLayout& form, const IDataItem& item);
QLabel* MakeThumbnail(IDataItem& item, QWidget* parent);

// When an image was made, from the values of its header. What these don't tell is taken from the other
// moment.
QDateTime ContentMoment(const QString& date, const QString& time, const QDateTime& missing);
