// Photos lie in their files as the sensor saw them; how the camera was held stands beside them.
#pragma once

#include "data/codecs/DecodedPicture.h"

#include <QImageIOHandler>

// How the picture of a JPEG file has to be turned and mirrored to stand upright. Not at all when it isn't a
// photo of 8 bits, grey or in colours.
QImageIOHandler::Transformations ReadCameraTurn(const QString& fileName, const PixelDescription& picture);

DecodedPicture TurnPhoto(const DecodedPicture& photo, QImageIOHandler::Transformations turn);

// Photos of web pages and messengers often become finer while they load. DICOM objects can't hold such a
// stream, and nothing here decodes it: the result has the same samples in the usual order. Other photos stay
// as they are. Raises ECodecError.
QByteArray OrderSamples(const QByteArray& photo);
