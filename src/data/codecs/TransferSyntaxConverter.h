// Rewrites DICOM files in other transfer syntaxes.
#pragma once

#include <QString>

#include <stop_token>

// Writes the source anew in a native, JPEG, JPEG 2000 or private syntax. The frames are decoded and encoded
// one by one, as many at once as there are processors. The quality, 0 to 100, counts for lossy syntaxes only.
// Raises EAbort for files that can't be converted; then the destination stays as it was.
void ConvertTransferSyntax(const QString& sourceFileName, const QString& destinationFileName,
    const QString& transferSyntax, int quality = 100);

// The same for the archive, which only knows the way into the private syntax and back into a native one.
// Compressed sources of other kinds are refused. EAbort also soon after the stop is requested.
void ConvertPrivateCompression(const QString& sourceFileName, const QString& destinationFileName,
    const QString& transferSyntax, const std::stop_token& stop = {});
