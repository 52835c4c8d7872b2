/*
 * Checks that a press beside the open suggestions of an editable combo box closes them and still
 * reaches the widget it was aimed at. Each round types the beginning of an entry, presses on a
 * field or a button and looks at popup, focus and text.
 */
#include "frame/gui/Suggestions.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QComboBox>
#include <QCompleter>
#include <QLineEdit>
#include <QMouseEvent>
#include <QPushButton>
#include <QTest>
#include <QVBoxLayout>

#include <gtest/gtest.h>

TEST(Suggestions, LetAClickGoWhereItIsMeant)
{
    QWidget window;
    auto* const list = new QComboBox;
    list->addItems({"Knee", "Knees"});
    list->setEditable(true);
    SuggestEntries(*list);
    auto* const field = new QLineEdit;
    auto* const button = new QPushButton;
    auto* const layout = new QVBoxLayout(&window);
    layout->addWidget(field);
    layout->addWidget(button);
    layout->addWidget(list);
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    bool isClicked = false;
    QObject::connect(button, &QPushButton::clicked, [&] { isClicked = true; });

    for (QWidget* const meant : {static_cast<QWidget*>(field), static_cast<QWidget*>(button)}) {
        list->setFocus();
        list->clearEditText();
        // Begins both entries, so the popup opens; the text must stay "Kne" and not be completed
        // when the popup closes.
        QTest::keyClicks(list->lineEdit(), "Kne");
        QWidget* const suggestions = list->completer()->popup();
        ASSERT_TRUE(suggestions->isVisible());
        const QPoint place = meant->mapToGlobal(meant->rect().center());
        // An open popup gets presses beside it too, so the event goes to the popup with a position
        // outside its area.
        QMouseEvent click(QEvent::MouseButtonPress, suggestions->mapFromGlobal(place), place, Qt::LeftButton,
            Qt::LeftButton, {});
        QApplication::sendEvent(suggestions, &click);
        EXPECT_FALSE(suggestions->isVisible());
        EXPECT_TRUE(meant->hasFocus());
        EXPECT_EQ(list->currentText(), "Kne");
    }
    // Only a press was sent, and the click may follow later, hence the wait.
    EXPECT_TRUE(QTest::qWaitFor([&] { return isClicked; }));
}
