// What lies beside the picture in a frame of JPEG or JPEG 2000.
#pragma once

#include <QByteArray>

bool IsPicture(QByteArrayView frame);

// Blanks whatever a decoder doesn't need: notes of cameras and programs, small pictures, and what follows
// behind the end. The frame keeps its length. Raises EAbort when that can't be told from the picture.
QByteArray WithoutNotes(const QByteArray& frame);

// How many bits a sample of the picture has.
int PrecisionOf(QByteArrayView frame);

[[noreturn]] void RaiseDamagedFrame();
