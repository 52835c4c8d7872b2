/*
 * Collects the series pictures from the icon sequence of an answer. ReadSeriesPictures decodes
 * nothing itself: it gives each picture a function that later loads a thumbnail file or decodes
 * the icon's pixels. DecodeIcon tries a JPEG stream first and falls back to plain pixels.
 */
#include "browser/sources/SeriesPictures.h"

#include "foundation/dicom/Dataset.h"
#include "foundation/frames/ColourPalette.h"
#include "interfaces/ThumbnailFiles.h"

#include <QDir>

namespace {

QImage DecodePixels(const TDataset& icon, const QByteArray& pixels)
{
    const auto width = icon.GetInt(tag::Columns);
    const auto height = icon.GetInt(tag::Rows);
    // Only one sample of 8 bits per pixel is handled. Icons that don't state these two attributes
    // are taken to have them.
    if (width <= 0 || height <= 0 || icon.GetInt(tag::BitsAllocated, 8) != 8
        || icon.GetInt(tag::SamplesPerPixel, 1) != 1 || pixels.size() < width * height)
        return {};

    const std::optional<ColourPalette> palette = ReadColourPalette(icon);
    const QString kind = icon.GetString(tag::PhotometricInterpretation);
    QList<QRgb> colours(256);
    for (int i = 0; i < 256; ++i) {
        // MONOCHROME1 shows low values bright: 0 becomes 255, and 200 becomes 55.
        const int grey = kind == QLatin1String("MONOCHROME1") ? 255 - i : i;
        colours[i] = kind == QLatin1String("PALETTE COLOR") && palette ? palette->At(i) | 0xFF000000
                                                                       : qRgb(grey, grey, grey);
    }
    // The rows are packed, so the line length is given: at a width of 30, QImage would otherwise
    // expect 32 bytes per line.
    QImage image(reinterpret_cast<const uchar*>(pixels.constData()), static_cast<int>(width),
        static_cast<int>(height), width, QImage::Format_Indexed8);
    image.setColorTable(colours);
    return image.convertToFormat(QImage::Format_RGB32); // a copy, since the pixels belong to the data set
}

// Loads the thumbnail, unless it is that of another series, as in a folder that is older than its database.
QImage LoadThumbnail(const QString& file, const QString& series)
{
    const QImage picture(file);
    const QString named = picture.text(kThumbnailSeries);
    return named.isEmpty() || named == series ? picture : QImage();
}

}

QImage DecodeIcon(const TDataset& icon)
{
    const TElement* element = icon.Find(tag::PixelData);
    if (!element)
        return {};
    const QByteArray& pixels = element->GetRawData();
    const qsizetype stream = pixels.indexOf("\xFF\xD8\xFF"); // the picture may follow headers of fragments
    // In plain pixels these three bytes may occur by chance, so there they count only at the very
    // start.
    if (stream >= 0 && (stream == 0 || element->IsEncapsulated()))
        if (const QImage image = QImage::fromData(pixels.mid(stream), "JPEG"); !image.isNull())
            return image;
    return DecodePixels(icon, pixels);
}

std::shared_ptr<const TJPEGList> ReadSeriesPictures(const TDataset& answer, const QString& folder)
{
    const TSequence* icons = answer.GetSequence(tag::IconImageSequence);
    if (!icons)
        return nullptr;
    const auto pictures = std::make_shared<TJPEGList>();
    for (const auto& icon : *icons) {
        SeriesPicture picture;
        picture.seriesUID = icon->GetString(tag::SeriesInstanceUID);
        picture.seriesDate = icon->GetString(tag::SeriesDate);
        picture.seriesDescription = icon->GetString(tag::SeriesDescription);
        // Cleaning resolves ".." before the comparison, and the added slash keeps "/media/a2" from
        // passing as a path below "/media/a".
        const QString file = QDir::cleanPath(icon->GetString(tag::ReferencedFileID));
        if (!folder.isEmpty() && file.startsWith(QDir::cleanPath(folder) + u'/'))
            picture.load = [file, series = picture.seriesUID] { return LoadThumbnail(file, series); };
        else if (icon->HasValue(tag::PixelData))
            picture.load = [own = std::shared_ptr(icon->Clone())] { return DecodeIcon(*own); };
        // A series without a picture is still listed if its UID names it.
        if (picture.load || !picture.seriesUID.isEmpty())
            pictures->push_back(std::move(picture));
    }
    return pictures->empty() ? nullptr : pictures;
}
