/*
 * Shows what the two mouse guards make of hasty and shaky clicks on ordinary widgets. The fixture
 * keeps both guards alive for the whole test; a test adds its widgets, calls Show and then sends
 * mouse input through the window handle, so that the widget under the pointer is found as for real
 * input. Show has to come before that input, because the handle exists only once the window has
 * been created. The results are read from the widgets themselves: selections, texts, popups and
 * click counts.
 */
#include "frame/gui/DoubleClickGuard.h"
#include "frame/gui/SlipGuard.h"

#include <QApplication>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QMouseEvent>
#include <QPushButton>
#include <QTest>
#include <QToolButton>

#include <gtest/gtest.h>

namespace {

class MouseGuards : public testing::Test
{
protected:
    MouseGuards() { m_window.resize(400, 300); }

    template <class T> T* Add(int y, int height)
    {
        // The window owns the widget. Add has to come before Show, since a child added to a
        // visible window stays hidden.
        auto* const widget = new T(&m_window);
        // Widgets are 300 wide in a window of 400, which leaves a free strip on the right for
        // clicks beside them.
        widget->setGeometry(0, y, 300, height);
        return widget;
    }
    void Show()
    {
        m_window.show();
        // A failed ASSERT leaves only this helper; the test that called it goes on.
        ASSERT_TRUE(QTest::qWaitForWindowActive(&m_window));
    }
    // The button goes down here, and up some pixels to the right and below.
    void Click(QPoint place, int slip, Qt::MouseButton button = Qt::LeftButton)
    {
        QTest::mousePress(m_window.windowHandle(), button, {}, place);
        // Each step goes one pixel, right and down by turns: a slip of 4 ends 2 to the right and 2
        // below, a slip of 9 ends 4 to the right and 5 below.
        for (int way = 1; way <= slip; ++way)
            QTest::mouseMove(m_window.windowHandle(), place + QPoint(way / 2, way - way / 2));
        QTest::mouseRelease(m_window.windowHandle(), button, {}, place + QPoint(slip / 2, slip - slip / 2));
    }

    QWidget m_window;

private:
    // Declared after the window, so the guards are gone before it is destroyed.
    const TDoubleClickGuard m_clicks;
    const TSlipGuard m_slips;
};

}

TEST_F(MouseGuards, OnlyWhatHasGotTheFirstClickHearsTheSecond)
{
    auto* const save = Add<QPushButton>(0, 50);
    auto* const next = Add<QPushButton>(0, 50); // comes to the same place
    next->hide();
    Show();
    int answers = 0;
    QObject::connect(save, &QPushButton::clicked, next, &QPushButton::show);
    QObject::connect(next, &QPushButton::clicked, [&] { ++answers; });
    // In the first round "save" gets the first click and brings "next" to the same place, where
    // the second click must not count. In the second round "next" is there from the start and gets
    // both, which makes 2.
    for (const int heard : {0, 2}) {
        QTest::mouseDClick(m_window.windowHandle(), Qt::LeftButton, {}, {20, 20});
        EXPECT_EQ(answers, heard);
    }
}

TEST_F(MouseGuards, ADoubleClickInAMenuLeavesTheMarksOfTheListBehind)
{
    auto* const list = Add<QListWidget>(0, 200);
    list->setSelectionMode(QAbstractItemView::ExtendedSelection);
    list->addItems({"Anna", "Berta"});
    list->selectAll();
    auto* const entry = Add<QPushButton>(100, 50);
    QObject::connect(entry, &QPushButton::clicked, entry, &QPushButton::hide);
    Show();
    QMouseEvent press(QEvent::MouseButtonPress, {5, 5}, {5, 5}, Qt::RightButton, Qt::RightButton, {});
    QApplication::sendEvent(list->viewport(), &press); // the menu gets the release
    // The entry hides at the first click, so the second one falls on the list beneath it and would
    // leave only one row marked.
    QTest::mouseDClick(m_window.windowHandle(), Qt::LeftButton, {}, {20, 120});
    EXPECT_EQ(list->selectedItems().size(), 2);
    const QPointF place(20, 120);
    QMouseEvent second(QEvent::MouseButtonDblClick, place, m_window.mapToGlobal(place), Qt::LeftButton,
        Qt::LeftButton, {});
    QApplication::sendEvent(m_window.windowHandle(), &second);
    // The left button is still down from the second click, which got no release. Moving to another
    // row in this state must not change the selection either.
    QMouseEvent move(QEvent::MouseMove, {5, 5}, m_window.mapToGlobal(QPointF(5, 5)), Qt::NoButton,
        Qt::LeftButton, {});
    QApplication::sendEvent(list->viewport(), &move);
    EXPECT_EQ(list->selectedItems().size(), 2) << "the second click is held and drawn";
}

TEST_F(MouseGuards, ADoubleClickOpensAMenu)
{
    auto* const button = Add<QToolButton>(0, 30);
    button->setPopupMode(QToolButton::InstantPopup);
    auto* const list = Add<QComboBox>(50, 30);
    list->addItems({"Anna", "Berta", "Clara"});
    Show();
    QMenu menu;
    menu.addAction("New");
    QObject::connect(
        button, &QToolButton::pressed, [&] { menu.popup(m_window.mapToGlobal(QPoint(0, 100))); });
    // The heights hit the tool button and the combo box. The second click of the double click must
    // not close what the first has opened, but a later single click beside it must.
    for (const int y : {15, 65}) {
        QTest::mouseDClick(m_window.windowHandle(), Qt::LeftButton, {}, {20, y});
        ASSERT_TRUE(QApplication::activePopupWidget()) << y;
        QTest::mouseClick(m_window.windowHandle(), Qt::LeftButton, {}, {350, 200});
        EXPECT_FALSE(QApplication::activePopupWidget()) << y;
    }
}

TEST_F(MouseGuards, AWindowThatADoubleClickOpensHasTheKeyboard)
{
    auto* const button = Add<QPushButton>(0, 50);
    Show();
    QWidget opened;
    // Plays a window that opens at the first click and then loses the keyboard because the second
    // click activates the old window again.
    const auto open = [&] {
        opened.show();
        opened.activateWindow();
        QApplication::processEvents();
        m_window.activateWindow(); // as the second click does
    };
    // The opened window is still closed in the first round and already visible behind the other in
    // the second. The single-shot connection lets it open once for each double click.
    for (const char* before : {"closed", "behind"}) {
        QObject::connect(button, &QPushButton::clicked, &opened, open, Qt::SingleShotConnection);
        QTest::mouseDClick(m_window.windowHandle(), Qt::LeftButton, {}, {20, 20});
        EXPECT_TRUE(QTest::qWaitForWindowActive(&opened, 500)) << before;
        m_window.activateWindow();
        EXPECT_TRUE(QTest::qWaitForWindowActive(&m_window));
    }
}

TEST_F(MouseGuards, AHandThatSlipsChoosesOneRow)
{
    auto* const list = Add<QListWidget>(0, 200);
    list->setSelectionMode(QAbstractItemView::ExtendedSelection);
    list->addItems({"Anna", "Berta", "Clara"});
    Show();
    const QRect first = list->visualItemRect(list->item(0));
    // The last pixel line of the first row, so that the smallest slip downwards already enters the
    // second row.
    const QPoint edge = list->viewport()->mapTo(&m_window, QPoint(20, first.bottom()));
    // A slip of 4 goes 2 pixels down, into the second row, and still chooses one row. A slip of
    // twice the row height goes down a full row and is meant as drawing, so it chooses two.
    for (const auto& [slip, count] : {std::pair(4, 1), {2 * first.height(), 2}}) {
        list->selectAll();
        Click(edge, slip);
        EXPECT_EQ(list->selectedItems().size(), count) << slip;
    }
}

TEST_F(MouseGuards, WhatIsTypedAfterADoubleClickTakesThePlaceOfTheWordOrNumber)
{
    auto* const name = Add<QLineEdit>(0, 30);
    name->setText("Anna Maria");
    auto* const level = Add<QDoubleSpinBox>(50, 30);
    level->setRange(-1000, 1000);
    level->setValue(-600.5);
    Show();
    // The double click marks "Anna" alone, which leaves " Maria" in place. In the number it has to
    // mark sign and fraction too, or typing 40 over -600.5 would not give 40.
    for (const auto& [y, text] : {std::pair(15, "Eva"), {65, "40"}}) {
        QTest::mouseDClick(m_window.windowHandle(), Qt::LeftButton, {}, {20, y});
        QTest::keyClicks(QApplication::focusWidget(), text);
    }
    EXPECT_EQ(name->text(), "Eva Maria");
    EXPECT_EQ(level->value(), 40);

    const int interval = QApplication::doubleClickInterval();
    QApplication::setDoubleClickInterval(1000); // clicks of a test are half a second apart
    // Two separate clicks, each with a slip, have to mark the whole number just like a clean
    // double click.
    for (const int slip : {4, 9}) {
        level->setValue(-600);
        Click({20, 65}, slip);
        Click({20, 65}, slip);
        QTest::keyClicks(QApplication::focusWidget(), "40");
        EXPECT_EQ(level->value(), 40) << slip;
    }
    // The interval belongs to the whole application, so later tests would run with the changed
    // one.
    QApplication::setDoubleClickInterval(interval);

    QTest::mouseDClick(m_window.windowHandle(), Qt::LeftButton, {}, {20, 65});
    QTest::mouseClick(m_window.windowHandle(), Qt::LeftButton, {}, {20, 65});
    QTest::keyClicks(QApplication::focusWidget(), "5");
    EXPECT_EQ(level->value(), 5) << "after a third click";
}

TEST_F(MouseGuards, ARightClickOpensAMenuAndChoosesNothing)
{
    auto* const list = Add<QListWidget>(0, 200);
    Show();
    QMenu menu;
    int chosen = 0;
    QAction* const first = menu.addAction("New", [&] { ++chosen; });
    menu.addAction("Seen", [&] { chosen += 10; });
    list->setContextMenuPolicy(Qt::CustomContextMenu);
    QTest::mousePress(m_window.windowHandle(), Qt::RightButton, {}, {50, 50});
    menu.popup(m_window.mapToGlobal(QPoint(50, 50)));
    QWindow* const opened = menu.windowHandle();
    // The right button is still held from the press that opened the menu. Small moves and the
    // release over the first entry must neither choose it nor close the menu; a full right click
    // afterwards does choose it.
    for (int i = 0; i < 10; ++i)
        QTest::mouseMove(opened, {3 + i % 2, 4});
    QTest::mouseRelease(opened, Qt::RightButton, {}, {3, 4});
    EXPECT_EQ(chosen, 0);
    EXPECT_TRUE(menu.isVisible());
    QTest::mouseClick(opened, Qt::RightButton, {}, {3, 8});
    EXPECT_EQ(chosen, 1);

    menu.popup(m_window.mapToGlobal(QPoint(50, 50)));
    // The press is on the last line of the first entry and the release 3 pixels lower, on "Seen".
    // That entry adds 10 to the 1 from before: the place of the release decides.
    const QPoint edge = menu.actionGeometry(first).bottomLeft() + QPoint(20, 0);
    QTest::mouseMove(opened, edge - QPoint(0, 9));
    QTest::mousePress(opened, Qt::LeftButton, {}, edge);
    for (int way = 1; way <= 3; ++way)
        QTest::mouseMove(opened, edge + QPoint(0, way));
    QTest::mouseRelease(opened, Qt::LeftButton, {}, edge + QPoint(0, 3));
    EXPECT_EQ(chosen, 11) << "a hand that slips to the next entry";
}
