// Buttons of panels that are commands of their window.
#pragma once

class QString;
class QToolButton;
class QWidget;

// The button is greyed as its command is, and highlighted while that is chosen. Null when there is no such
// command.
QToolButton* MakeCommandButton(const QString& command, QWidget& parent);
