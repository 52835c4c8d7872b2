// A file by which another program knows what is selected in the patient list.
#pragma once

#include "interfaces/DataBase.h"

// In the background, as its folder is often on a share. Of several calls the last one counts.
void WriteSelectionFile(const TImageKeys& selected);
