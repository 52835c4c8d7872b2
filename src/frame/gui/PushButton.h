// The buttons of dialogs.
#pragma once

#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"

#include <QApplication>
#include <QDeadlineTimer>
#include <QPushButton>

#include <functional>

// Enter in another field doesn't press this button.
inline QPushButton* MakePushButton(text::Number text, std::function<void()> press)
{
    auto* button = new QPushButton(Text(text));
    button->setAutoDefault(false);
    QObject::connect(button, &QPushButton::clicked, button, [press = std::move(press)] { Guarded(press); });
    return button;
}

// For work of which one result is wanted, such as a disc or a film. It may be done before the second click of
// a double click comes: that doesn't begin it again.
inline std::function<void()> OncePerDoubleClick(std::function<void()> start)
{
    const auto pause = std::make_shared<QDeadlineTimer>();
    return [pause, start = std::move(start)] {
        if (!pause->hasExpired())
            return;
        const auto done = qScopeGuard([&] { pause->setRemainingTime(QApplication::doubleClickInterval()); });
        start();
    };
}

inline QPushButton* MakeStartButton(text::Number text, std::function<void()> start)
{
    return MakePushButton(text, OncePerDoubleClick(std::move(start)));
}
