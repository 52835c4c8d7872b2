/*
 * Brings four series into different states and checks what MakeMissingThumbnails does with each.
 * Requests takes the place of the service that makes thumbnails and only notes the names it is
 * given, so what was to be drawn is read from its list, while a conversion shows in the file on
 * disk.
 */
#include "database/store/SeriesThumbnails.h"
#include "database/StoreFixture.h"
#include "interfaces/ImageNames.h"
#include "interfaces/ThumbnailFiles.h"
#include "support/ScopedService.h"

#include <QDir>
#include <QFileInfo>
#include <QImageReader>

#include <gtest/gtest.h>

namespace {

struct Requests : IThumbnailFiles
{
    QString GetServiceName() const override { return "Requests"; }
    void MakeFile(const QString& imageFile, const QString& thumbnailFile) override
    {
        names << QFileInfo(imageFile).fileName() + ' ' + QFileInfo(thumbnailFile).fileName();
    }
    bool IsIdle() const override { return true; }

    QStringList names;
};

}

// Series 1 has lost its first file, 2 a bitmap and its image, 3 a bitmap without image, 4 a picture of today.
TEST_F(StoreFixture, MissingThumbnailsAreMadeAndOldOnesConverted)
{
    QStringList images;
    for (int series = 1; series <= 4; ++series)
        images << Store({.series = QString::number(series), .instance = QString::number(series)});
    // This second image is what remains of series 1 once its first file is removed, so the request
    // has to name I0000001.002.
    Store({.series = "1", .instance = "1.2"});
    QFile::remove(images[0]);
    QFile::remove(images[2]);
    const QString folder = GetCurrentDatabase().smallPics;
    const auto thumbnail = [&](int series) {
        const QString name = QStringLiteral("S000000%1.001").arg(series);
        // QImage::save creates no folders, so the subfolder has to exist before a picture is
        // written.
        QDir().mkpath(folder + ImageSubFolder(name));
        return folder + ImageSubFolder(name) + name;
    };
    QImage picture(8, 8, QImage::Format_RGB32);
    picture.fill(Qt::red);
    picture.save(thumbnail(2), "BMP");
    picture.save(thumbnail(3), "BMP");
    picture.save(thumbnail(4), "JPEG");

    const auto requests = std::make_shared<Requests>();
    const ScopedService<IThumbnailFiles> service(requests);
    MakeMissingThumbnails({});
    EXPECT_EQ(
        requests->names.join(", ").toStdString(), "I0000001.002 S0000001.001, I0000002.001 S0000002.001");
    EXPECT_FALSE(QFile::exists(thumbnail(2))) << "it is drawn anew";
    QImageReader converted(thumbnail(3));
    // The ending .001 says nothing about the format, so the reader must go by the content.
    converted.setDecideFormatFromContent(true);
    EXPECT_EQ(converted.format(), "jpeg");
}
