// The colours and the font of the whole user interface.
#pragma once

#include <QString>

// "WMP11", in any case, is the dark one for reading rooms; every other name the light one.
void ApplySkin(const QString& name);

// The font of the whole program, in the size that the user has chosen.
void ApplyFont();
