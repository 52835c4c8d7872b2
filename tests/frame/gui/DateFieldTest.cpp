/*
 * Drives the calendar popup of a date field by keyboard alone: a year typed into the calendar's
 * own editor must leave the popup open, and Return in the day table must take the date over and
 * close it.
 */
#include "frame/gui/DateField.h"

#include <QAction>
#include <QApplication>
#include <QCalendarWidget>
#include <QSpinBox>
#include <QTableView>
#include <QTest>
#include <QToolButton>

#include <gtest/gtest.h>

TEST(DateField, TakesADateFromTheCalendarByTheKeyboard)
{
    TDateField field;
    field.SetDate({2020, 5, 10});
    field.show();
    field.actions().front()->trigger();
    // Turns null if the popup gets deleted, so the later checks can ask for the pointer before
    // they ask for visibility.
    const QPointer<QWidget> menu = QApplication::activePopupWidget();
    ASSERT_TRUE(menu);

    menu->findChild<QToolButton*>("qt_calendar_yearbutton")->click();
    auto* const year = menu->findChild<QSpinBox*>("qt_calendar_yearedit");
    year->selectAll();
    QTest::keyClicks(year, "1950");
    QTest::keyClick(year, Qt::Key_Return);
    ASSERT_TRUE(menu && menu->isVisible());

    auto* const days = menu->findChild<QTableView*>("qt_calendar_calendarview");
    QTest::keyClick(days, Qt::Key_Return);
    EXPECT_EQ(field.GetDate(), QDate(1950, 5, 10));
    EXPECT_FALSE(menu && menu->isVisible());
}
