/*
 * Sets up an installation in the folder of ConfigFiles and checks where TPaths finds images and
 * how TOfflineCache copies them. The fixture registers an application service that names the
 * folders, then adds an archive and two search paths; the tests write files and ask for them by
 * name. The modification time matters throughout: for a copy made by the cache it is the moment of
 * expiry, for other files their age. The last test needs no fixture and lets two archive
 * configurations share one ini file.
 */
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/PluginServices.h"
#include "frame/config/folders/OfflineCache.h"
#include "frame/config/folders/OnlineArchiveConfig.h"
#include "frame/config/folders/Paths.h"
#include "interfaces/Application.h"
#include "support/ConfigFiles.h"
#include "support/TestFiles.h"

#include <gtest/gtest.h>

namespace {

// Every folder lies under that of the test. Only a reference to the ConfigFiles is held, so they
// must outlive this service.
struct Application : IApplication
{
    explicit Application(const ConfigFiles& files)
        : files(files)
    {
    }
    QString GetServiceName() const override { return "IApplication"; }
    QString GetMainDir() const override { return files.Path(""); }
    QString GetConfigDir() const override { return files.Path("Config/"); }
    QString GetCriticalImagesDir() const override { return files.Path("CriticalImages/"); }
    QString GetTempDir() const override { return files.Path("Temp/"); }
    QString GetOfflineCacheDir() const override { return files.Path("OfflineCache/"); }
    QString GetDatabaseFile() const override { return files.Path("DB/ViewerDB.gdb"); }
    QString GetPicDir() const override { return files.Path(pictures); }
    QString GetSmallPicDir() const override { return files.Path("SmallPic/"); }

    const ConfigFiles& files;
    // Put together with the folder on each call, so a test can move the pictures to a share while
    // the service is registered.
    QString pictures = "Pic/";
};

// The picture folder of an installation with its archive, its cache and two folders of the user.
struct Folders : testing::Test
{
    Folders()
    {
        TPluginServices::Instance().Register<IApplication>(application);
        OnlineArchiveConfig().Archives = {{"2001", files.Path("Archive/")}};
        paths.SearchPaths = {
            {files.Path("Old/"), false, Qt::green, "Old"}, {files.Path("CD/"), false, Qt::red, "CD"}};
    }
    ~Folders() override
    {
        // The archives and the service are kept outside the fixture. Left there, they would lead
        // later tests to a folder that is gone, and the service would refer to destroyed
        // ConfigFiles.
        OnlineArchiveConfig().Archives = {};
        TPluginServices::Instance().Unregister<IApplication>(application);
    }

    // The file found, without the folder of the test.
    std::string Find(const QString& name, bool useCache = true) const
    {
        // An image that isn't found has an empty path, which stays empty when the folder is cut
        // off. The extra character is the slash after the folder.
        const auto found = paths.FindFullPath({name}, useCache);
        EXPECT_EQ(found->GetFileName(), name);
        EXPECT_EQ(found->IsResolved(), found->GetSearchPath() != nullptr);
        return found->GetFullImagePath().mid(files.Path("").size() + 1).toStdString();
    }
    static QByteArray ReadFile(const QString& path)
    {
        QFile file(path);
        // The text tells a missing file from an empty one in a failed comparison.
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray("no file");
    }
    static void SetTime(const QString& path, const QDateTime& time)
    {
        QFile file(path);
        ASSERT_TRUE(file.open(QFile::ReadWrite) && file.setFileTime(time, QFile::FileModificationTime));
    }

    // Must stay the first member: the application refers to it, and members are built in this
    // order.
    ConfigFiles files;
    std::shared_ptr<Application> application = std::make_shared<Application>(files);
    TPaths paths;
    const QDateTime now = QDateTime::currentDateTime();
};

}

TEST_F(Folders, FindsImagesWhereverAnInstallationKeepsThem)
{
    // The two folders are the sixth and fifth characters from the end of the name: I0412345.001
    // lies in 4/5. A name without extension is counted the same way, so I0412349 leads to 4/1, and
    // the file there ends in .001. The small picture has an S for the I. It lies in SmallPic,
    // except for an image directly in a search path, which has it alongside.
    const struct
    {
        QString name;
        QString file;
        QString smallPic;
    } cases[] = {
        {"I0412345.001", "Pic/4/5/I0412345.001", "SmallPic/4/5/S0412345.001"},
        {"I0412346.00A", "Archive/4/6/I0412346.00A", "SmallPic/4/6/S0412346.00A"},
        {"I0412347.dcm", "OfflineCache/4/7/I0412347.dcm", "SmallPic/4/7/S0412347.dcm"},
        {"I0412348.dcm", "Old/I0412348.dcm", "Old/S0412348.dcm"},
        {"I0412349", "CD/4/1/I0412349.001", "SmallPic/4/1/S0412349.001"},
        {"film.avi", "CD/film.avi", "CD/"},
    };
    for (const auto& [name, file, smallPic] : cases)
        files.Write(file, "image");

    // A loop of its own, so that all files exist while each is looked for.
    for (const auto& [name, file, smallPic] : cases) {
        EXPECT_EQ(Find(name), file.toStdString());
        EXPECT_EQ(paths.FindFullPath({name}, true)->GetFullSmallPicPath(), files.Path(smallPic));
    }
    EXPECT_EQ(Find("I0412347.dcm", false), "") << "without the cache";
    EXPECT_EQ(Find("I0000000.001"), "");
    // An unknown name is an ordinary result, an empty one an error of the caller.
    EXPECT_THROW(Find(""), Exception);
}

// Databases use the same names, so what lies outside the picture folder must be the image itself.
TEST_F(Folders, KnowsImagesByTheirUID)
{
    for (const QString& source : {PydicomFile("CT_small.dcm"),
             SampleFile("various/OT-PAL-8-face.dcm")}) { // with and without meta group
        if (!QFile::exists(source))
            continue; // the sample files aren't everywhere
        TDicomObject image;
        image.LoadFromFile(source);
        const QString uid = image.Data().GetString(tag::SOPInstanceUID);
        // The second sample replaces the first under the same name, so its UID must be read from
        // the file as it is now.
        files.Write("Archive/4/6/I0412346.00A", ReadFile(source));
        EXPECT_TRUE(paths.FindFullPath({"I0412346.00A", uid}, false)->IsResolved()) << source.toStdString();
        EXPECT_FALSE(paths.FindFullPath({"I0412346.00A", uid + "1"}, false)->IsResolved());
    }
}

// Copies stand in for files of a share: in their present state as long as the share can be reached.
TEST_F(Folders, ServesCopiesOfAShareUntilTheyExpire)
{
    TOfflineCache cache;
    // Outside Windows a backslash is an ordinary character, so this is a plain folder under that
    // of the test whose name merely looks like a share.
    const QString image = "\\\\server/4/5/I0412345.001"; // two backslashes: a share
    application->pictures = "\\\\server/";
    files.Write(image, "image");
    const QString copy = cache.AddFile(files.Path(image));
    ASSERT_EQ(ReadFile(copy), "image");
    // Find cuts the folder of the test off, so it is put back for the comparison.
    EXPECT_EQ(files.Path("").toStdString() + "/" + Find("I0412345.001"), copy.toStdString());
    EXPECT_EQ(Find("I0412345.001", false), image.toStdString());

    // The clock of folders stands still for some milliseconds.
    const std::filesystem::path state = QFileInfo(copy).path().toStdString();
    // One second less makes the image written next newer than the folder of its copy, even if both
    // fall into the same tick. The copy is then outdated and the original is found.
    last_write_time(state, last_write_time(state) - std::chrono::seconds(1));
    files.Write(image, "another");
    EXPECT_EQ(Find("I0412345.001"), image.toStdString());
    // The changed image gets a copy at another path, so the earlier one isn't overwritten.
    const QString newer = cache.AddFile(files.Path(image));
    EXPECT_EQ(ReadFile(newer), "another");
    EXPECT_EQ(ReadFile(copy), "image") << "a view may still read it";

    // With the original gone, the newest copy takes its place.
    ASSERT_TRUE(QFile::remove(files.Path(image)));
    EXPECT_EQ(files.Path("").toStdString() + "/" + Find("I0412345.001"), newer.toStdString());
    // Both are put past their expiry, so that neither is left to be served.
    SetTime(newer, now.addSecs(-1));
    SetTime(copy, now.addSecs(-1));
    EXPECT_EQ(Find("I0412345.001"), "");
    application->pictures = "\\\\other/";
    EXPECT_EQ(Find("I0412345.001"), "");
}

// Routing rules copy images to where all copies used to lie.
TEST_F(Folders, ServesWhatRoutingRulesPutIntoTheCache)
{
    const QString image = "\\\\server/4/5/I0412345.001";
    // Lies directly in 4/5 and has no expiry, so it is judged by comparing its time with that of
    // the original: three days older and the copy serves, one day newer and the original does.
    // Without the original even the outdated copy is used.
    const QString routed = "OfflineCache/4/5/I0412345.001";
    application->pictures = "\\\\server/";
    files.Write(image, "image");
    files.Write(routed, "image");
    SetTime(files.Path(image), now.addDays(-3));
    EXPECT_EQ(Find("I0412345.001"), routed.toStdString());
    SetTime(files.Path(image), now.addDays(1));
    EXPECT_EQ(Find("I0412345.001"), image.toStdString()) << "changed since";
    ASSERT_TRUE(QFile::remove(files.Path(image)));
    EXPECT_EQ(Find("I0412345.001"), routed.toStdString());
}

TEST_F(Folders, CacheCopiesImagesWithTheirDayOfExpiry)
{
    TOfflineCache cache;
    files.Write("CD/I0412345.001", "image");
    files.Write("CD/report.pdf", "report");
    const QString copy = cache.AddFile(files.Path("CD/I0412345.001"), 3);
    EXPECT_EQ(ReadFile(copy), "image");
    // The expiry is counted from the call of AddFile, a little after now, hence the minute of
    // tolerance.
    EXPECT_NEAR(QFileInfo(copy).lastModified().toSecsSinceEpoch(), now.addDays(3).toSecsSinceEpoch(), 60);

    EXPECT_EQ(cache.AddFile(files.Path("CD/I0412345.001"), 3), "") << "it is there";
    EXPECT_EQ(cache.AddFile(files.Path("CD/report.pdf"), 3), "") << "no image";
    EXPECT_EQ(cache.AddFile(files.Path("CD/I9999999.001"), 3), "") << "no file";
    // Once expired, the unchanged image is copied to the same path again and its expiry renewed,
    // or RemoveExpired below would delete it.
    SetTime(copy, now.addSecs(-1));
    EXPECT_EQ(cache.AddFile(files.Path("CD/I0412345.001"), 3), copy);

    files.Write("CD/I0412347.001", "old");
    const QString old = cache.AddFile(files.Path("CD/I0412347.001"));
    // The cache's own copy goes once it has expired, together with its folder. Routed images have
    // no expiry and go when older than the two days passed to RemoveExpired: four days is too old,
    // two is kept. A file that is no image stays at any age.
    const std::pair<QString, int> ages[] = {{old, 2}, {files.Path("OfflineCache/4/6/I0412346.001"), 4},
        {files.Path("OfflineCache/4/6/I0412346.002"), 2}, {files.Path("OfflineCache/notes.txt"), 9}};
    files.Write("OfflineCache/4/6/I0412346.001", "routed");
    files.Write("OfflineCache/4/6/I0412346.002", "routed");
    files.Write("OfflineCache/notes.txt", "mine");
    // Comes after all writing, since writing a file sets its time to the present.
    for (const auto& [file, days] : ages)
        SetTime(file, now.addDays(-days));
    TOfflineCache::RemoveExpired(files.Path("OfflineCache"), 2);
    EXPECT_FALSE(QFileInfo(old).dir().exists());
    EXPECT_FALSE(QFile::exists(files.Path("OfflineCache/4/6/I0412346.001")));
    EXPECT_TRUE(QFile::exists(files.Path("OfflineCache/4/6/I0412346.002")));
    EXPECT_TRUE(QFile::exists(copy) && QFile::exists(files.Path("OfflineCache/notes.txt")));
}

// Images on a share are copied in the background when they are found.
TEST_F(Folders, FoundImagesOfAShareStayAvailable)
{
    paths.SearchPaths = {{files.Path("\\\\share/"), false, Qt::green, "Share"}};
    files.Write("\\\\share/I0412345.001", "image");
    EXPECT_EQ(Find("I0412345.001"), "\\\\share/I0412345.001");
    // The first Find starts the copying and answers with the original. This waits up to five
    // seconds, 500 times 10 ms, because removing the share before the copy is complete would leave
    // nothing to find.
    for (int i = 0; i < 500 && !Find("I0412345.001").starts_with("OfflineCache"); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    ASSERT_TRUE(QDir(files.Path("\\\\share")).removeRecursively());
    EXPECT_EQ(ReadFile(files.Path(QString::fromStdString(Find("I0412345.001")))), "image");
}

TEST(OnlineArchives, StayWhenTwoProgramsAddThemUnderOneName)
{
    ConfigFiles files;
    files.Write("Config/Archive.ini", "");
    const QString ini = files.Path("Config/Archive.ini");
    TOnlineArchiveConfig first;
    TOnlineArchiveConfig second;
    for (TOnlineArchiveConfig* config : {&first, &second})
        EXPECT_EQ(config->Load(ini), "");
    first.Archives = {{"Online Archive", "/a/"}};
    second.Archives = {{"Online Archive", "/b/"}};
    for (TOnlineArchiveConfig* config : {&first, &second})
        config->ActiveArchive = QString("Online Archive");
    // The second Save finds the name taken by another path and changes its own to "Online
    // Archive(2)". The third comes from an object that knows nothing of this and must neither drop
    // that entry nor take back the choice of the active archive.
    for (TOnlineArchiveConfig* config : {&first, &second, &first})
        EXPECT_EQ(config->Save(ini), "");
    EXPECT_EQ(first.Load(ini), "");
    const std::vector<TOnlineArchive> both{{"Online Archive", "/a/"}, {"Online Archive(2)", "/b/"}};
    EXPECT_THAT(first.Archives.Get(), testing::UnorderedElementsAreArray(both));
    EXPECT_EQ(first.GetActiveArchive()->path, "/b/") << "as it was chosen last";
}
