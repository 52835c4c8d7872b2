/*
 * Encodes a picture in the format of its extension and stores it. SavePicture picks the encoder,
 * which is WriteTiff for TIFF and Qt's writer for the others. Save gets the encoder as a function,
 * runs it on a buffer in memory and turns to the disk only afterwards. An encoder that throws
 * therefore leaves folders and a former file untouched.
 */
#include "export/pictures/SavePicture.h"

#include "export/pictures/TiffWriter.h"
#include "foundation/files/SaveFile.h"
#include "frame/config/viewer/ImageExportConfig.h"
#include "platform/Exception.h"

#include <QBuffer>
#include <QDir>
#include <QFileInfo>
#include <QImageWriter>

namespace {

using WriteTo = std::function<void(QIODevice&)>;

// Encodes the picture in memory first: the encoders don't know why a disk takes no more.
void Save(const QString& fileName, const WriteTo& write)
{
    if (fileName.isEmpty())
        throw Exception(QStringLiteral("OutputPath is not valid."));
    QBuffer encoded;
    encoded.open(QIODevice::WriteOnly);
    write(encoded);
    QDir().mkpath(QFileInfo(fileName).path());
    SaveFile(fileName, encoded.data());
}

void Write(QImageWriter& writer, const QImage& picture)
{
    if (!writer.write(picture))
        throw Exception(writer.errorString());
}

}

void SavePicture(const QImage& picture, const QString& fileName)
{
    const QString extension = QFileInfo(fileName).suffix().toLower();
    if (extension == u"jpg" || extension == u"jpeg")
        return SaveJpeg(picture, fileName, ImageExportConfig().JPEGQuality);
    Save(fileName, [&](QIODevice& file) {
        if (extension == u"tif" || extension == u"tiff")
            return WriteTiff(picture, file);
        // Thrown while encoding, so not even the folder is made for an unknown extension.
        if (extension != u"png" && extension != u"bmp")
            throw Exception(QStringLiteral("Fileexension '.%1' not supported.").arg(extension.toUpper()));
        QImageWriter writer(&file, extension.toLatin1());
        constexpr int kMostOfWriter = 100;
        constexpr int kMost = 9;
        // Maps the range 0 to 9 onto Qt's 0 to 100: 6 gives 600 / 9 = 66. Dividing first would
        // give 0 in whole numbers.
        writer.setCompression(ImageExportConfig().PNGCompression * kMostOfWriter / kMost);
        Write(writer, picture);
    });
}

void SaveJpeg(const QImage& picture, const QString& fileName, int quality)
{
    Save(fileName, [&](QIODevice& file) {
        QImageWriter writer(&file, "jpeg");
        // Qt takes -1 as its default quality; here it becomes 1, and 150 becomes 100.
        writer.setQuality(std::clamp(quality, 1, 100));
        Write(writer, picture);
    });
}
