// A date with its time of day.
#pragma once

#include <QDateTime>
#include <QWidget>

class QTimeEdit;
class TDateField;

class TMomentField : public QWidget
{
    Q_OBJECT
public:
    explicit TMomentField(QWidget* parent = nullptr);

    QDateTime GetMoment() const; // invalid when the field holds no date
    void SetMoment(const QDateTime& moment);

Q_SIGNALS:
    void Changed();

private:
    TDateField* m_date;
    QTimeEdit* m_time;
};
