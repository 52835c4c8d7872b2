// Asks how long a measured distance really is.
#pragma once

#include <QWidget>

#include <optional>

// The length in millimetres, 0 or more. Nothing when the user cancelled.
std::optional<double> AskTrueLength(QWidget* parent, double measured);
