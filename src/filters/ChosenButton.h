// Buttons that show what an image has.
#pragma once

#include <QToolButton>

// Checks the button and makes it easy to tell from the others.
inline void ShowChosen(QToolButton& button, bool chosen)
{
    button.setChecked(chosen);
    const QPalette standard = button.parentWidget()->palette();
    const QColor background = standard.color(chosen ? QPalette::Highlight : QPalette::Button);
    if (button.palette().color(QPalette::Button) == background)
        return;
    QPalette colours = standard;
    colours.setColor(QPalette::Button, background);
    if (chosen)
        colours.setColor(QPalette::ButtonText, standard.color(QPalette::HighlightedText));
    button.setPalette(colours);
}
