#include "export/pictures/SavePicture.h"

#include "export/pictures/TiffWriter.h"
#include "foundation/files/CommitFile.h"
#include "frame/config/viewer/ImageExportConfig.h"

#include <QDir>
#include <QFileInfo>
#include <QImageWriter>

namespace {

// Raises what keeps it from being written.
using WriteTo = std::function<void(QIODevice&)>;

void Save(const QString& fileName, const WriteTo& write)
{
    if (fileName.isEmpty())
        throw Exception(QStringLiteral("OutputPath is not valid."));
    QDir().mkpath(QFileInfo(fileName).path());
    QSaveFile file(fileName);
    if (!file.open(QIODevice::WriteOnly))
        throw EInOutError(file.errorString());
    write(file);
    if (!CommitFile(file))
        throw EInOutError(file.errorString());
}

void Write(QImageWriter& writer, const QImage& picture)
{
    if (!writer.write(picture))
        throw EInOutError(writer.device()->errorString());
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
        if (extension != u"png" && extension != u"bmp")
            throw Exception(QStringLiteral("Fileexension '.%1' not supported.").arg(extension.toUpper()));
        QImageWriter writer(&file, extension.toLatin1());
        constexpr int kMostOfWriter = 100;
        constexpr int kMost = 9;
        writer.setCompression(ImageExportConfig().PNGCompression * kMostOfWriter / kMost);
        Write(writer, picture);
    });
}

void SaveJpeg(const QImage& picture, const QString& fileName, int quality)
{
    Save(fileName, [&](QIODevice& file) {
        QImageWriter writer(&file, "jpeg");
        writer.setQuality(std::clamp(quality, 1, 100));
        Write(writer, picture);
    });
}
