// Buttons of panels that are commands of their window.
#pragma once

class QString;
class QToolButton;
class QWidget;

// It knows itself what is possible, and is highlighted while it is chosen. Null when there is no such
// command.
QToolButton* MakeCommandButton(const QString& command, QWidget& parent);
