// A button that shows a colour and lets the user choose another.
#pragma once

#include <QColorDialog>
#include <QPushButton>

#include <functional>

// Shows a colour as a swatch and opens the colour dialog on a click. A choice first updates the
// button and then goes to the function from the constructor, while SetColour called from outside
// only changes what is shown.
class ColourButton : public QPushButton
{
public:
    ColourButton(std::function<void(const QColor&)> choose, QWidget* parent)
        : QPushButton(parent)
    {
        connect(this, &QPushButton::clicked, this, [this, choose] {
            const QColor colour = QColorDialog::getColor(m_colour, window());
            // Cancelling the dialog gives an invalid colour; the old one stays then.
            if (!colour.isValid())
                return;
            SetColour(colour);
            choose(colour);
        });
    }

    void SetColour(const QColor& colour)
    {
        m_colour = colour;
        QPixmap swatch(32, 16);
        swatch.fill(colour);
        setIcon(swatch);
        setIconSize(swatch.size());
    }

private:
    QColor m_colour;
};
