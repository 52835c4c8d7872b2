// Asks how long a measured distance really is.
#pragma once

#include <QWidget>

#include <optional>

// In millimetres, 0 or more. Nothing: the user cancelled.
std::optional<double> AskTrueLength(QWidget* parent, double measured);
