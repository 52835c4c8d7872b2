// How the user judges what he found on a mammogram.
#pragma once

#include <QStringList>

#include <optional>

class QWidget;

// As the circle around the finding keeps it: "Mass=OS", "Micro=NONE", "Malignity=R2". Nothing: cancelled.
std::optional<QStringList> AskFinding(QWidget* parent);
