/*
 * Tests a guard that keeps keys from running commands the user did not mean. One part moves the
 * focus away from a field in the middle of typing and counts whether the next keys set off a
 * shortcut or a button. The other part deals with Enter in dialogs, which may click a button only
 * if the user has gone to it with Tab or an arrow. The guard lives as long as its test, and keys
 * go to the window handle so that they take the usual way to the focused widget.
 */
#include "frame/gui/TypingGuard.h"

#include "support/WaitFor.h"

#include <QComboBox>
#include <QDialog>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QShortcut>
#include <QTest>
#include <QVBoxLayout>

#include <gtest/gtest.h>

TEST(TypingGuard, WhatWasMeantForAFieldRunsNoCommand)
{
    const TTypingGuard guard;
    QWidget window;
    auto* const layout = new QVBoxLayout(&window);
    auto* const field = new QLineEdit;
    auto* const ok = new QPushButton;
    layout->addWidget(field);
    layout->addWidget(ok);
    auto* const stations = new QComboBox;
    stations->addItems({"Archive", "Main archive", "Main lab"});
    layout->addWidget(stations);
    int heard = 0;
    QObject::connect(ok, &QPushButton::clicked, [&] { ++heard; });
    QObject::connect(
        new QShortcut(QKeySequence("t"), &window), &QShortcut::activated, &window, [&] { ++heard; });
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    QWindow* const keyboard = window.windowHandle();
    // T would set off the shortcut and Space the focused button, so the result is 2 if both get
    // through and 0 if both are held back.
    const auto goOn = [&] {
        heard = 0;
        QTest::keyClick(keyboard, Qt::Key_T);
        QTest::keyClick(keyboard, Qt::Key_Space);
        return heard;
    };

    struct Case
    {
        const char* last; // what the user did before something else got the focus
        std::function<void()> act;
        int heard;
    };
    // After a letter or Shift the user is still typing, so nothing may run. Enter, a shortcut or a
    // click ends the typing, and the next keys count at once.
    const Case cases[] = {
        {"a letter", [&] { QTest::keyClick(keyboard, Qt::Key_A); }, 0},
        {"a capital to come", [&] { QTest::keyPress(keyboard, Qt::Key_Shift, Qt::ShiftModifier); }, 0},
        {"Enter", [&] { QTest::keyClick(keyboard, Qt::Key_Return); }, 2},
        {"a shortcut", [&] { QTest::keyClick(keyboard, Qt::Key_S, Qt::ControlModifier); }, 2},
        {"a click", [&] { QTest::mouseClick(field, Qt::LeftButton); }, 2},
    };
    for (const Case& c : cases) {
        field->setFocus();
        QTest::keyClicks(field, "mass");
        c.act();
        ok->setFocus();
        EXPECT_EQ(goOn(), c.heard) << c.last;
        // Waiting here shows that the guard lets go after a pause, and it keeps one case from
        // reaching into the next.
        EXPECT_TRUE(WaitFor([&] { return !guard.IsWaitingForPause(); }));
        EXPECT_EQ(goOn(), 2) << "after a pause";
    }
    // Choosing an entry moves the focus to the button, so the first letter of a name already sends
    // the rest of it there.
    QObject::connect(stations, &QComboBox::activated, ok, [&] { ok->setFocus(); });
    stations->setFocus();
    QTest::keyClick(keyboard, Qt::Key_Space);
    EXPECT_FALSE(guard.IsWaitingForPause()) << "the next keys go through the open list";
    stations->hidePopup();
    QTest::keyClick(keyboard, Qt::Key_M);
    EXPECT_TRUE(ok->hasFocus());
    EXPECT_EQ(goOn(), 0) << "the name of an entry";
}

TEST(TypingGuard, EnterClicksTheButtonThatTabOrAnArrowHasReached)
{
    const TTypingGuard guard;
    QDialog dialog;
    QVBoxLayout layout(&dialog);
    layout.addWidget(new QLineEdit);
    std::string clicked;
    for (const char* text : {"Save", "Cancel", "Help"}) {
        auto* const button = new QPushButton(text);
        // Otherwise Qt itself would let Enter click the focused button, and the guard's part would
        // not show.
        button->setAutoDefault(false);
        layout.addWidget(button);
        QObject::connect(button, &QPushButton::clicked, button, [&clicked, button, text] {
            clicked += text;
            button->setEnabled(false); // the next one gets the keys
        });
    }
    dialog.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
    const auto press = [&](std::initializer_list<Qt::Key> keys) {
        for (const Qt::Key key : keys)
            QTest::keyClick(dialog.windowHandle(), key);
        // Holds everything clicked since the dialog was opened, not just what this call has
        // clicked.
        return clicked;
    };
    // Tab, Tab and Backtab end on "Save", and Return clicks it. "Save" is then disabled and
    // "Cancel" gets the focus, but not by the user, so the second Return does nothing. Next, Tab
    // goes to "Help", Left goes back to "Cancel", and Return clicks that.
    EXPECT_EQ(press({Qt::Key_Tab, Qt::Key_Tab, Qt::Key_Backtab, Qt::Key_Return, Qt::Key_Return}), "Save");
    EXPECT_EQ(press({Qt::Key_Tab, Qt::Key_Left, Qt::Key_Return}), "SaveCancel");
}

TEST(TypingGuard, EnterClicksOnlyTheButtonThatTheUserHasGoneTo)
{
    const TTypingGuard guard;
    QDialog dialog;
    QVBoxLayout layout(&dialog);
    std::string clicked;
    std::vector<QPushButton*> buttons;
    for (const char* text : {"Save", "Send", "Delete", "Cancel"}) {
        auto* const button = buttons.emplace_back(new QPushButton(text));
        button->setAutoDefault(false);
        layout.addWidget(button);
        QObject::connect(button, &QPushButton::clicked, [&clicked, text] { clicked += text; });
    }
    // Takes Return whenever the focused button was not reached by the user.
    buttons[0]->setDefault(true);
    dialog.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
    const auto press = [&](Qt::Key key) { QTest::keyClick(dialog.windowHandle(), key); };

    press(Qt::Key_Tab);
    buttons[1]->setEnabled(false); // "Delete" gets the keys
    press(Qt::Key_Return);
    EXPECT_EQ(std::exchange(clicked, {}), "Save");

    // Goes from "Delete" to "Cancel". That this was the user's own step has to survive the message
    // that opens and closes in between.
    press(Qt::Key_Tab);
    {
        QMessageBox message(QMessageBox::Information, {}, {}, QMessageBox::Ok, &dialog);
        message.open();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&message));
        QTest::keyClick(message.windowHandle(), Qt::Key_Return);
    }
    dialog.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
    // The press alone must not click; the button answers at the release.
    QTest::keyPress(dialog.windowHandle(), Qt::Key_Return);
    EXPECT_EQ(clicked, "") << "held, it would answer the window that opens";
    QTest::keyRelease(dialog.windowHandle(), Qt::Key_Return);
    EXPECT_EQ(std::exchange(clicked, {}), "Cancel") << "after a message that came meanwhile";
    // The mouse click itself adds "Cancel". It also ends what Tab had brought about, so Return
    // goes to the default button again.
    QTest::mouseClick(buttons[3], Qt::LeftButton);
    press(Qt::Key_Return);
    EXPECT_EQ(clicked, "CancelSave") << "clicked, as if Tab had never reached it";
}
