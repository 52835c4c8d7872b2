// The buttons of dialogs.
#pragma once

#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"

#include <QPushButton>

#include <functional>

// Enter in another field doesn't press it.
inline QPushButton* MakePushButton(text::Number text, std::function<void()> press)
{
    auto* button = new QPushButton(Text(text));
    button->setAutoDefault(false);
    QObject::connect(button, &QPushButton::clicked, button, [press = std::move(press)] { Guarded(press); });
    return button;
}
