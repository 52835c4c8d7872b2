#include "frame/gui/DateField.h"

#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"

#include <QAction>
#include <QCalendarWidget>
#include <QKeyEvent>
#include <QLocale>
#include <QMenu>
#include <QRegularExpression>
#include <QWidgetAction>

namespace {

// The order of day, month and year in the user's language: "dMy" where the day comes first.
QString OrderOfParts()
{
    QString order;
    for (const QChar part : QLocale().dateFormat(QLocale::ShortFormat))
        if (QStringLiteral("dMy").contains(part) && !order.contains(part))
            order += part;
    return order;
}

// The parts of a date that was typed without signs between them: "31011970" is "31", "01" and "1970".
QStringList SplitDigits(const QString& digits, const QString& order)
{
    QStringList parts;
    qsizetype start = 0;
    for (const QChar part : order) {
        const qsizetype size = part == u'y' ? 4 : 2;
        parts << digits.mid(start, size);
        start += size;
    }
    return parts;
}

// In a menu, which Enter would close while the user is typing a year.
class TCalendar : public QCalendarWidget
{
public:
    using QCalendarWidget::QCalendarWidget;

protected:
    void keyPressEvent(QKeyEvent* event) override
    {
        if (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter)
            QCalendarWidget::keyPressEvent(event);
    }
};

// Whether somebody may have been born on that day, or an image made.
bool IsPossible(const QDate& date)
{
    return date.isValid() && date.year() > 1800 && date.year() < 2200;
}

// Invalid for a date that doesn't exist.
QDate MakeDate(const QStringList& parts, const QString& order)
{
    const QString year = parts[order.indexOf(u'y')];
    if (year.size() != 4) // "70" may be a child or its great-grandmother
        return {};
    const QDate date(year.toInt(), parts[order.indexOf(u'M')].toInt(), parts[order.indexOf(u'd')].toInt());
    return IsPossible(date) ? date : QDate();
}

}

QDate ParseTypedDate(const QString& text)
{
    // The usual form may name the month: "1 Feb 1970".
    if (const QDate date = QLocale().toDate(text.trimmed(), DisplayDateFormat()); IsPossible(date))
        return date;
    QString plain;
    for (const char32_t character : text.toUcs4()) { // digits of any script
        const int digit = QChar::digitValue(character);
        plain += digit < 0 ? QChar(u' ') : QChar(u'0' + digit);
    }
    static const QRegularExpression signs(QStringLiteral("[^0-9]+"));
    const QStringList parts = plain.split(signs, Qt::SkipEmptyParts);
    const QString order = OrderOfParts();
    const QString yearFirst = QStringLiteral("yMd");
    if (parts.size() == 1 && parts.front().size() == 8) {
        const QDate date = MakeDate(SplitDigits(parts.front(), order), order);
        return date.isValid() ? date : MakeDate(SplitDigits(parts.front(), yearFirst), yearFirst);
    }
    return parts.size() == 3 ? MakeDate(parts, parts.front().size() == 4 ? yearFirst : order) : QDate();
}

std::pair<QDate, QDate> PeriodOf(const TDateField& from, const TDateField& to)
{
    const QDate first = from.GetDate();
    const QDate last = to.GetDate();
    const bool isTurned = first.isValid() && last.isValid() && last < first;
    return isTurned ? std::pair(last, first) : std::pair(first, last);
}

TDateField::TDateField(QWidget* parent)
    : QLineEdit(parent)
{
    setPlaceholderText(DisplayDateFormat().toLower());
    constexpr int kIcon = 30;
    setMinimumWidth(fontMetrics().horizontalAdvance(placeholderText()) + kIcon); // as wide as any date
    QAction* calendar = addAction(QIcon::fromTheme(QStringLiteral("view-calendar")), TrailingPosition);
    calendar->setToolTip(Text(text::ChooseFromTheCalendar));
    connect(calendar, &QAction::triggered, this, &TDateField::ShowCalendar);
    connect(this, &QLineEdit::textEdited, this, [this] {
        setPalette({});
        Q_EMIT DateEdited();
    });
    connect(this, &QLineEdit::editingFinished, this, [this] {
        if (const QDate date = GetDate(); date.isValid())
            setText(DateToDisplayText(date));
        ShowFault();
    });
}

QDate TDateField::GetDate() const
{
    return isEnabled() ? ParseTypedDate(text()) : QDate();
}

void TDateField::SetDate(const QDate& date)
{
    const QString shown = date.isValid() ? DateToDisplayText(date) : QString();
    if (shown != text()) // else what the user has selected there to type over it stays so
        setText(shown);
    ShowFault();
}

bool TDateField::HasFault() const
{
    return isEnabled() && !text().trimmed().isEmpty() && !GetDate().isValid();
}

void TDateField::ShowFault()
{
    QPalette colours;
    if (HasFault())
        colours.setColor(QPalette::Text, QColor(0xE0, 0x50, 0x50)); // readable on both palettes
    setPalette(colours);
    setToolTip(HasFault() ? Text(text::DateInvalid) : QString());
}

void TDateField::ShowCalendar()
{
    auto* menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    auto* calendar = new TCalendar(menu);
    calendar->setVerticalHeaderFormat(QCalendarWidget::NoVerticalHeader);
    calendar->setMaximumDate(QDate::currentDate());
    if (const QDate date = GetDate(); date.isValid())
        calendar->setSelectedDate(date);
    const auto choose = [this, menu](const QDate& date) {
        SetDate(date);
        menu->close();
        Q_EMIT DateEdited();
    };
    connect(calendar, &QCalendarWidget::clicked, this, choose);
    connect(calendar, &QCalendarWidget::activated, this, choose); // by the keyboard
    // Enter takes the day that is marked on the page that is shown.
    connect(calendar, &QCalendarWidget::currentPageChanged, calendar, [calendar](int year, int month) {
        const QDate date = calendar->selectedDate();
        calendar->setSelectedDate(date.addMonths(12 * (year - date.year()) + month - date.month()));
    });
    auto* action = new QWidgetAction(menu);
    action->setDefaultWidget(calendar);
    menu->addAction(action);
    menu->popup(mapToGlobal(rect().bottomLeft()));
    calendar->setFocus();
}
