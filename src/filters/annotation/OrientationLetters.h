// Where the sides of a picture are in the patient.
#pragma once

#include "filters/annotation/Sheet.h"
#include "foundation/frames/FrameHeader.h"

// "L" and "R" for left and right, "A" and "P" for the front and the back, "H" and "F" for head and feet. Both
// letters of a direction right between two; nothing for one that is near to none.
QString LettersOfDirection(const Vector3& direction);

struct SideLetters
{
    QString left;
    QString top;
    QString right;
    QString bottom;
};

SideLetters LettersOfSides(const PatientAxes& axes, Orientation orientation);

void DrawOrientationLetters(const Sheet& sheet, const SideLetters& letters);
