/*
 * Joins a date field and a time field into one input: a change in either raises the same signal,
 * and the value is put together from both only when asked for.
 */
#include "frame/gui/MomentField.h"

#include "frame/gui/DateField.h"

#include <QHBoxLayout>
#include <QTimeEdit>

TMomentField::TMomentField(QWidget* parent)
    : QWidget(parent)
    , m_date(new TDateField(this))
    , m_time(new QTimeEdit(this))
{
    m_time->setDisplayFormat(QStringLiteral("HH:mm:ss"));
    connect(m_date, &QLineEdit::textChanged, this, &TMomentField::Changed);
    connect(m_time, &QTimeEdit::timeChanged, this, &TMomentField::Changed);
    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(m_date, 1);
    layout->addWidget(m_time);
    setFocusProxy(m_date);
}

QDateTime TMomentField::GetMoment() const
{
    const QDate date = ParseTypedDate(m_date->text());
    return date.isValid() ? QDateTime(date, m_time->time()) : QDateTime();
}

// Listeners may hear Changed between the two steps, with the new date and the old time.
void TMomentField::SetMoment(const QDateTime& moment)
{
    m_date->SetDate(moment.date());
    m_time->setTime(moment.time());
}
