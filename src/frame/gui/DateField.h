// A date that may be left empty, typed or chosen from a calendar.
#pragma once

#include <QDate>
#include <QLineEdit>

// Reads a date in the order of day, month and year that the user's language has, with any signs between them
// or none; also as "2024-01-31". Invalid for a date that doesn't exist.
QDate ParseTypedDate(const QString& text);

class TDateField;

// The dates of two fields in their order. An end without a date is open.
std::pair<QDate, QDate> PeriodOf(const TDateField& from, const TDateField& to);

class TDateField : public QLineEdit
{
    Q_OBJECT
public:
    explicit TDateField(QWidget* parent = nullptr);

    QDate GetDate() const; // invalid when the field is empty, or holds no date
    void SetDate(const QDate& date);
    // Whether something is typed that is no date.
    bool HasFault() const;

Q_SIGNALS:
    void DateEdited(); // by the user

private:
    void ShowCalendar();
    void ShowFault();
};
