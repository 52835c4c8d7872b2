// What lies beside the picture in a frame of JPEG or JPEG 2000.
#pragma once

#include "platform/Exception.h"

#include <QByteArray>

bool IsPicture(QByteArrayView frame);

// Blanks whatever a decoder doesn't need: notes of cameras and programs, small pictures, and what follows
// behind the end. The frame keeps its length. Raises EDamagedFrame when it ends before its pixels.
QByteArray WithoutNotes(const QByteArray& frame);

// Of a frame that shows nothing, only the bytes by which its beginning is found.
QByteArray EmptyPicture(const QByteArray& frame);

// How many bits a sample of the picture has. Raises EDamagedFrame when the frame doesn't tell.
int PrecisionOf(QByteArrayView frame);

class EDamagedFrame : public EAbort
{
    using EAbort::EAbort;
};

[[noreturn]] void RaiseDamagedFrame();
