// What readers of a report call the objects that it refers to.
#pragma once

#include <QString>

// "CT Image Storage SOP Class"; "Unknown SOP Class" for others than storage classes.
QString UIDToName(const QString& sopClassUID);
// "CT"; empty when the class has no short name.
QString UIDToModalityCode(const QString& sopClassUID);
