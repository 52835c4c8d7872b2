// A field for a number in units of the modality.
#pragma once

#include <QDoubleSpinBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QRegularExpression>

// Takes a point and a comma before the decimals; writes whole numbers as such. A minus sign turns the number
// that stands there into its opposite.
class ValueBox : public QDoubleSpinBox
{
public:
    static constexpr double kLargest = 1e7;

    ValueBox(double least, QWidget* parent)
        : QDoubleSpinBox(parent)
    {
        setRange(least, kLargest);
        setKeyboardTracking(false); // a number counts when it is complete
        setAccelerated(true);
        setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    }

    // Few images have values as long as the range allows.
    QSize minimumSizeHint() const override
    {
        const auto width = [this](const char* text) {
            return fontMetrics().horizontalAdvance(QLatin1String(text));
        };
        return QDoubleSpinBox::minimumSizeHint() - QSize(width("-10000000") - width("-1024.5"), 0);
    }

    QString textFromValue(double value) const override
    {
        QString text = QDoubleSpinBox::textFromValue(value);
        if (decimals() > 0) {
            while (text.endsWith('0'))
                text.chop(1);
            if (!text.back().isDigit())
                text.chop(1);
        }
        return text;
    }

    QValidator::State validate(QString& input, int& position) const override
    {
        input.replace(QRegularExpression(QStringLiteral("[.,]")), locale().decimalPoint());
        return QDoubleSpinBox::validate(input, position);
    }

protected:
    void keyPressEvent(QKeyEvent* event) override
    {
        const bool changesSign =
            event->key() == Qt::Key_Minus && !cleanText().isEmpty() && !lineEdit()->hasSelectedText();
        if (changesSign)
            interpretText();
        if (changesSign && value() != 0 && -value() >= minimum())
            setValue(-value());
        else
            QDoubleSpinBox::keyPressEvent(event);
    }
};
