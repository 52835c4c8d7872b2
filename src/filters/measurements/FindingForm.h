// How the user judges what he found on a mammogram.
#pragma once

#include <QStringList>

#include <optional>

class QWidget;

// The judgement as the circle around the finding keeps it: "Mass=OS", "Micro=NONE", "Malignity=R2". Nothing
// when the user cancelled.
std::optional<QStringList> AskFinding(QWidget* parent);
