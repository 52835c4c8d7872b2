/*
 * Checks the base of the configuration objects: values bound to keys of ini files, with limits,
 * notices, editing that can be cancelled, and lists. Tests commonly write a file, load it, change
 * values, save, and compare both the object and the raw file. Later tests change the file behind
 * the object's back, to see how its own choices are joined with those of other programs. The
 * fixture SampleConfig names its files by path; tests that use Load() and Save() without a path,
 * or Config<>(), put them below GetExeDir().
 */
#include "frame/config/ConfigBase.h"
#include "frame/config/ConfigLists.h"
#include "frame/config/exchange/AcceptedUIDs.h"
#include "platform/DataFolder.h"
#include "support/ConfigFiles.h"

#include <gmock/gmock.h>

#include <thread>

namespace {

// An entry without a name gives nullopt, so it doesn't become part of the list and its lines stay
// in the file as foreign ones.
std::optional<QString> ReadName(const IDataReader& file, const QString& key)
{
    const QString name = file.ReadString(key + ".Name", {});
    return name.isEmpty() ? std::nullopt : std::optional(name);
}

// Lets a test act in the middle of a save: WriteName runs it before it writes.
std::function<void()> g_whileWriting; // once

void WriteName(IDataWriter& file, const QString& key, const QString& name)
{
    // The hook is emptied before it runs, because its work saves a list too and so comes back to
    // this function, which would otherwise call it again without end.
    if (const auto work = std::exchange(g_whileWriting, {}))
        work();
    file.WriteString(key + ".Name", name);
}

class TSampleConfig : public TConfigBase
{
public:
    TSampleConfig()
        : TConfigBase(QLatin1String("Sample.ini"))
    {
    }

    // Limited when set but not when read: a 1 in the file stays 1, while setting 5000 gives 3600.
    ConfigValue<int> Seconds{
        this, "General", "Seconds", 30, {.limit = Clamp(3, 3600), .limitAt = LimitAt::Set}};
    // The other way round: a 500 in the file is read as 200, but stays 500 when set.
    ConfigValue<int> Percent{
        this, "General", "Percent", 100, {.limit = Clamp(50, 200), .limitAt = LimitAt::Read}};
    ConfigValue<QString> Title{this, "General", "Title", "none", {.limit = Trimmed}};
    ConfigValue<bool> ByHand{this, "General", "ByHand", false, {ReadOnly}};
    // A change is announced as "Colours" instead of by the key "Line".
    ConfigValue<QColor> Color{this, "Colors", "Line", Qt::blue, {.notice = "Colours"}};
    // Stands in a second file, so that loading and saving have to handle two files together.
    ConfigValue<QString> Elsewhere{this, "Other", "Place", {}, {.file = QLatin1String("Config/Other.ini")}};
    ConfigValue<std::vector<QString>> Names{this, "Names", "", {},
        Numbered<QString>("Names", {.prefix = "Name#", .digits = 2, .read = ReadName, .write = WriteName})};
};

struct Notices : IConfigChangeNotification
{
    void ConfigurationChanged(TConfigBase&, const QString& key) override { keys << key; }
    // Returns the keys announced since the last call and forgets them, so that a check sees only
    // what its own step caused.
    QStringList Take() { return std::exchange(keys, {}); }

    QStringList keys;
};

struct SampleConfig : testing::Test
{

    QString Load() { return config.Load(files.Path("Sample.ini")); }
    QString Save() { return config.Save(files.Path("Sample.ini")); }

    ConfigFiles files;
    TSampleConfig config;
    Notices notices;
    // Has to be the last member: it needs config and notices when it is made, and it is destroyed
    // before them.
    Subscription attached = config.Attach(&notices);
};

}

TEST_F(SampleConfig, LoadsWhatTheFileHoldsAndAnnouncesOnce)
{
    // The section and SECONDS are written in another case than declared and must be found all the
    // same.
    files.Write("Sample.ini", "[general]\nSECONDS=1\nPercent=500\nTitle= a title \nByHand=1\n");
    files.Write("Config/Other.ini", "[Other]\nPlace=there\n");
    config.Color = Qt::green;
    // Setting the color is announced as well; that notice is dropped so that only the one of the
    // load is left to compare.
    notices.Take();

    EXPECT_EQ(Load(), "");
    EXPECT_EQ(notices.Take(), QStringList(kConfigurationLoaded));
    EXPECT_EQ(config.Seconds, 1) << "isn't limited when read";
    EXPECT_EQ(config.Percent, 200);
    EXPECT_EQ(config.Title.Get(), "a title");
    EXPECT_TRUE(config.ByHand);
    EXPECT_EQ(config.Elsewhere.Get(), "there");
    EXPECT_EQ(config.Color.Get(), QColor(Qt::green)) << "a missing key leaves the value";
}

TEST_F(SampleConfig, AnnouncesChangesOnly)
{
    // 30 is the default, so setting it is no change. Together with the 4000, which is limited to
    // the value already there, five assignments to Seconds, Percent and Color give three notices.
    config.Seconds = 30;
    config.Seconds = 5000;
    config.Seconds = 4000; // both are 3600
    config.Percent = 500;
    config.Color = Qt::red;
    EXPECT_EQ(notices.Take(), QStringList({"Seconds", "Percent", "Colours"}));
    EXPECT_EQ(config.Seconds, 3600);
    EXPECT_EQ(config.Percent, 500) << "isn't limited when set";
}

TEST_F(SampleConfig, CancelBringsEveryValueBack)
{
    config.Title = "before";
    config.Names = {"a", "b"};
    config.BeginEdit();
    EXPECT_FALSE(config.IsModified());
    config.Title = "after";
    // A second BeginEdit() must not take a new starting point, or CancelEdit() would bring back
    // "after" instead of "before".
    config.BeginEdit(); // changes nothing
    config.Names.Edit([](auto& names) { names.erase(names.begin()); });
    config.Elsewhere = "other";
    EXPECT_TRUE(config.IsModified());
    notices.Take();

    config.CancelEdit();
    // The notices come in the order in which the values are declared: Elsewhere was changed after
    // Names but is announced before it.
    EXPECT_EQ(notices.Take(), QStringList({"Title", "Place", "Names"}));
    EXPECT_EQ(config.Title.Get(), "before");
    EXPECT_EQ(config.Names.Get(), std::vector<QString>({"a", "b"}));
    EXPECT_EQ(config.Elsewhere.Get(), "");
    EXPECT_FALSE(config.IsModified());

    config.BeginEdit();
    config.Title = "kept";
    config.EndEdit();
    // EndEdit() has made the change final, so there is nothing left to cancel.
    config.CancelEdit();
    EXPECT_EQ(config.Title.Get(), "kept");
}

TEST_F(SampleConfig, SavesAllFilesOrNone)
{
    // Saving doesn't create a missing file but returns a message.
    EXPECT_EQ(Save(), "Configurationfile not found - '" + files.Path("Sample.ini") + "'");
    files.Write("Sample.ini", "; mine\n[General]\nByHand=0\nUnknown=1\n");
    config.Title = "new";
    // Config/Other.ini is still missing. That must keep Sample.ini from being written too, and the
    // object has to remain modified so that the save can be repeated.
    EXPECT_NE(Save(), "");
    EXPECT_TRUE(config.IsModified());
    EXPECT_FALSE(files.Read("Sample.ini").contains("new"));

    files.Write("Config/Other.ini", "[Other]\nPlace=old\n");
    EXPECT_EQ(Save(), "");
    EXPECT_FALSE(config.IsModified());
    // Notes and unknown keys keep their places, and missing keys are added behind them. The object
    // wasn't loaded from this file, so even the unchanged Seconds is written, and the empty Place
    // replaces "old".
    EXPECT_TRUE(files.Read("Sample.ini").startsWith("; mine\n[General]\nByHand=0\nUnknown=1\nSeconds=30\n"))
        << files.Read("Sample.ini").toStdString();
    EXPECT_EQ(files.Read("Config/Other.ini"), "[Other]\nPlace=\n");

    TSampleConfig other;
    EXPECT_EQ(other.Load(files.Path("Sample.ini")), "");
    EXPECT_EQ(other.Title.Get(), "new");
}

// Names are stored in any order, padded or not, and with gaps. Those without a name are someone else's.
TEST_F(SampleConfig, ListsRewriteOnlyTheirOwnKeys)
{
    // The list is read in the order of the numbers, not of the lines: a is 1, b is 02, l is 12.
    // Name#3 has no name and Name#x no number, so both are foreign.
    const QByteArray start =
        "[General]\n[Names]\nName#02.Name=b\nName#02.Note=stays\nOther=1\nName#12.Name=l\nName#3.Note=odd\n"
        "Name#1.Name=a\nName#x.Name=?\n";
    // An unchanged list keeps its keys as they were. A changed one is numbered anew with two
    // digits, passing over the foreign 3: l moves from 12 to 04, and m gets 05. The note of b goes
    // with its entry, to 01 when b moves there, and disappears when b is removed. The empty name
    // is left out without leaving a gap.
    const struct
    {
        const char* what;
        std::vector<QString> names;
        QStringList lines; // sorted
    } cases[] = {
        {"unchanged", {"a", "b", "l"},
            {"Name#02.Name=b", "Name#02.Note=stays", "Name#1.Name=a", "Name#12.Name=l"}},
        {"one more", {"a", "b", "l", "m"},
            {"Name#01.Name=a", "Name#02.Name=b", "Name#02.Note=stays", "Name#04.Name=l", "Name#05.Name=m"}},
        {"one less", {"a", "b"}, {"Name#01.Name=a", "Name#02.Name=b", "Name#02.Note=stays"}},
        {"moved", {"b", "a"}, {"Name#01.Name=b", "Name#01.Note=stays", "Name#02.Name=a"}},
        {"empty", {}, {}},
        {"one that can't be read back", {"a", "", "b"},
            {"Name#01.Name=a", "Name#02.Name=b", "Name#02.Note=stays"}},
    };
    for (const auto& c : cases) {
        files.Write("Sample.ini", start);
        files.Write("Config/Other.ini", "");
        EXPECT_EQ(Load(), "");
        EXPECT_EQ(config.Names.Get(), std::vector<QString>({"a", "b", "l"})) << c.what;

        config.Names = c.names;
        EXPECT_EQ(Save(), "");
        QStringList lines = files.Section("Sample.ini", "Names");
        // removeAll() returns how many lines it removed, so this checks that the foreign line is
        // there exactly once and also takes it out of the comparison below.
        for (const char* foreign : {"Other=1", "Name#3.Note=odd", "Name#x.Name=?"})
            EXPECT_EQ(lines.removeAll(foreign), 1) << c.what << ": " << foreign;
        lines.sort();
        EXPECT_EQ(lines, c.lines) << c.what << ": " << lines.join(" ").toStdString();
    }
}

TEST(SharedConfig, IsReadAtItsFirstUseInAnyThread)
{
    // The shared object belongs to its type. A type of this test's own makes sure that nobody has
    // read it before.
    class TUnusedConfig : public TSampleConfig
    {
    };
    const ConfigFiles files(GetExeDir());
    files.Write("Sample.ini", "[General]\nSeconds=17\n");
    std::array<int, 4> seen = {};
    {
        // The threads are joined when the vector goes out of scope, so seen is complete before it
        // is checked. Each thread writes to an element of its own.
        std::vector<std::jthread> threads;
        for (int& seconds : seen)
            threads.emplace_back([&seconds] { seconds = Config<TUnusedConfig>().Seconds; });
    }
    EXPECT_THAT(seen, testing::Each(17));

    files.Write("Sample.ini", "[General]\nSeconds=18\n");
    EXPECT_EQ(Config<TUnusedConfig>().Seconds, 17) << "read again";
}

// The object, the user and other programs work with one file.
TEST(ConfigFile, KeepsWhatOthersChanged)
{
    enum Step
    {
        Load,
        Save
    };
    // What changed since the last load decides. If only the file changed, its value stays there
    // and a load takes it over. If only the object changed, its choice survives a load. If both
    // did, saving keeps the choice "menu" and loading takes "b" from the file. Seconds is a choice
    // in each row, so 40 remains in the object and reaches the file only by a save.
    const struct
    {
        const char* what;
        QByteArray loaded; // nothing: the file was missing
        const char* chosen;
        QByteArray changed; // by another program
        Step step;
        const char* title;
        QByteArray file;
    } cases[] = {
        {"saved without a load", "", "none", "Title=user\n", Save, "none", "Title=user\nSeconds=40\n"},
        {"chosen without a load", "", "menu", "Title=user\n", Save, "menu", "Title=menu\nSeconds=40\n"},
        {"saved after another", "Title=a\n", "a", "Title=b\n", Save, "a", "Title=b\nSeconds=40\n"},
        {"loaded after another", "Title=a\n", "a", "Title=b\n", Load, "b", "Title=b\n"},
        {"loaded after a choice", "Title=a\n", "menu", "Title=a\n", Load, "menu", "Title=a\n"},
        {"loaded after both", "Title=a\n", "menu", "Title=b\n", Load, "b", "Title=b\n"},
    };
    for (const auto& c : cases) {
        const ConfigFiles files(GetExeDir());
        TSampleConfig config;
        if (!c.loaded.isEmpty()) {
            files.Write("Sample.ini", "[General]\n" + c.loaded);
            EXPECT_EQ(config.Load(), "");
        }
        // Where this equals the default "none" or the loaded "a", it is no change and doesn't
        // count as a choice.
        config.Title = c.chosen;
        config.Seconds = 40;
        files.Write("Sample.ini", "[General]\n" + c.changed);
        files.Write("Config/Other.ini", "[Other]\nPlace=user\n");
        EXPECT_EQ(c.step == Load ? config.Load() : config.Save(), "");
        EXPECT_EQ(config.Title.Get(), c.title) << c.what;
        EXPECT_EQ(config.Seconds, 40) << c.what;
        EXPECT_EQ(files.Read("Sample.ini").toStdString(), "[General]\n" + c.file.toStdString()) << c.what;
        EXPECT_EQ(files.Read("Config/Other.ini").toStdString(), "[Other]\nPlace=user\n") << c.what;
    }
}

// Another program has dropped "b" and added "n" since the list was loaded.
TEST_F(SampleConfig, ListsJoinTheEntriesOfBothSides)
{
    using Names = std::vector<QString>;
    // Makes one entry of each letter: "anc" gives Name#01.Name=a, Name#02.Name=n and
    // Name#03.Name=c. The single 0 in the key suits up to nine letters.
    const auto write = [&](const char* names) {
        QByteArray lines = "[Names]\n";
        for (int i = 0; names[i]; ++i)
            lines += "Name#0" + QByteArray::number(i + 1) + ".Name=" + names[i] + '\n';
        files.Write("Sample.ini", lines);
    };
    files.Write("Config/Other.ini", "");

    // In the first row the user added d: b goes, n comes in behind a, and d stays. In the second
    // the user removed a and moved c to the front, so only n and c are left. In the third the user
    // emptied the list, and the other program's n is all that remains.
    const std::pair<Names, Names> cases[] = {
        {{"a", "b", "c", "d"}, {"a", "n", "c", "d"}},
        {{"c", "b"}, {"n", "c"}},
        {{}, {"n"}},
    };
    for (const auto& [own, joined] : cases)
        for (const bool load : {false, true}) {
            write("abc");
            EXPECT_EQ(Load(), "");
            config.Names = own;
            write("anc");
            // The lists are joined by a load as well as by a save alone, and both ways must end
            // with the same list in the object and in the file.
            if (load) {
                EXPECT_EQ(Load(), "");
                EXPECT_EQ(config.Names.Get(), joined);
            }
            EXPECT_EQ(Save(), "");
            EXPECT_EQ(config.Names.Get(), joined);
            TSampleConfig other;
            EXPECT_EQ(other.Load(files.Path("Sample.ini")), "");
            EXPECT_EQ(other.Names.Get(), joined);
        }
}

// "a" is as it was, "A" was changed by the user, "a!" by another program.
TEST(ConfigLists, KnowEntriesAgainByTheirNames)
{
    // The first letter in lower case is the name, so "a", "A" and "a!" are three states of one
    // entry.
    const std::function<QString(const QString&)> name = [](const QString& entry) {
        return entry.left(1).toLower();
    };
    // The user's change wins over another program's change and even over its removal: "A B c" and
    // "b c n" give "A B c n". What the user removed stays away, even if the file has changed it to
    // "a!". New entries with one name are both kept if they differ, and stand there once if they
    // are equal.
    const struct
    {
        const char* before;
        const char* own;
        const char* file;
        const char* merged;
    } cases[] = {
        {"a b c", "A b c", "a b! c", "A b! c"}, {"a b c", "A b c", "a! b c", "A b c"},
        {"a b c", "A B c", "b c n", "A B c n"}, {"a b c", "b n", "a! b c", "b n"},
        {"a a", "a A", "a a!", "a a! A"},                           // not each its own
        {"a", "a N", "a n!", "a n! N"}, {"a", "a n", "a n", "a n"}, // both new
    };
    for (const auto& c : cases) {
        const auto list = [](const char* entries) {
            const QStringList parts = QString(entries).split(' ');
            return std::vector<QString>(parts.begin(), parts.end());
        };
        const auto merged = MergeLists(list(c.before), list(c.own), list(c.file), name);
        EXPECT_EQ(QStringList(merged.begin(), merged.end()).join(' ').toStdString(), c.merged);
    }
}

TEST(ConfigLists, HaveEachAcceptedUIDOnce)
{
    // Both sides have added the same UID with different priorities. Unlike the lists above, which
    // keep two differing new entries, this one may hold only the user's own.
    const AcceptedUIDs own = {{.uid = "1.2", .priority = 1}};
    EXPECT_EQ(AcceptedUIDRules("", {}).merge({}, own, {{.uid = "1.2", .priority = 2}}), own);
}

TEST_F(SampleConfig, ListsKeepWhatAnotherProgramSavesAtTheSameTime)
{
    files.Write("Sample.ini", "[Names]\nName#01.Name=a\n");
    files.Write("Config/Other.ini", "");
    TSampleConfig other;
    EXPECT_EQ(other.Load(files.Path("Sample.ini")), "");
    EXPECT_EQ(Load(), "");
    config.Names = {"a", "own"};
    // Runs when the save below writes its first name, so the other object loads nothing new but
    // saves the same file while the first save is under way.
    g_whileWriting = [&] {
        other.Names = {"a", "other"};
        EXPECT_EQ(other.Save(files.Path("Sample.ini")), "");
    };
    EXPECT_EQ(Save(), "");
    // The other object has to load again to learn of "own". The order of the two added entries
    // isn't fixed, so it isn't compared.
    EXPECT_EQ(other.Load(files.Path("Sample.ini")), "");
    EXPECT_THAT(other.Names.Get(), testing::UnorderedElementsAre("a", "own", "other"));
}

TEST_F(SampleConfig, ValuesAreReadInOtherThreads)
{
    // The reader may see the default or either title, but never a mixture. At the end of the test
    // the jthread asks it to stop and joins it, while config, a member of the fixture, still
    // exists.
    std::jthread reader([&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            const QString title = config.Title;
            EXPECT_TRUE(title == "one" || title == "two" || title == "none") << title.toStdString();
        }
    });
    for (int i = 0; i < 1000; ++i)
        config.Title = i % 2 ? "one" : "two";
}
