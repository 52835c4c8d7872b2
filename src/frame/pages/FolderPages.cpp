/*
 * Builds the pages for search paths, the online archive and the archive on discs. FolderPages
 * lists the lines of each page, and functions add the editors that depend on other values or on
 * the disk. The table of online archives has the strictest rules: it refuses to give up a folder
 * in use that holds images, keeps names unique and carries the active archive along when it is
 * renamed. The box for the active archive and the note below it take their state from the same
 * configuration as the table, each time they are shown.
 */
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"
#include "frame/config/ConfigLists.h"
#include "frame/config/ConfigPaths.h"
#include "frame/config/folders/ArchiveConfig.h"
#include "frame/config/folders/OnlineArchiveConfig.h"
#include "frame/config/folders/Paths.h"
#include "frame/pages/PageLines.h"
#include "frame/pages/RegisterPages.h"
#include "frame/pages/TableEditor.h"
#include "platform/DataFolder.h"

#include <QComboBox>
#include <QDesktopServices>
#include <QDir>
#include <QDirIterator>
#include <QLabel>
#include <QPushButton>
#include <QUrl>

namespace {

const FieldOptions<QString> kFolder{.kind = TextKind::ExchangeFolder, .maxLength = 255};

// Adds the table of search paths. TSearchPath is reached through its getters and setters, and the
// edited list goes to config.SearchPaths.
void AddSearchPaths(TConfigPage& page, TPaths& config)
{
    TableOptions<TSearchPath> options;
    options.columns = {{{.title = text::Name, .maxLength = 80},
                           [](const TSearchPath& path) { return QVariant(path.GetName()); },
                           [](TSearchPath& path, const QVariant& text) { path.SetName(text.toString()); }},
        {{.title = text::ColourSetting, .kind = CellKind::Color},
            [](const TSearchPath& path) { return QVariant(path.GetFocusColor()); },
            [](TSearchPath& path, const QVariant& color) { path.SetFocusColor(color.value<QColor>()); }},
        {{.title = text::Folder, .kind = CellKind::Folder, .maxLength = 255},
            [](const TSearchPath& path) { return QVariant(path.GetPath()); },
            [](TSearchPath& path, const QVariant& text) { path.SetPath(text.toString()); }}};
    // A new row already has a name and the colour red, so a folder is all it lacks.
    options.make = [] { return TSearchPath({}, false, Qt::red, Text(text::NewSearchPath)); };
    options.isComplete = [](const TSearchPath& path) {
        return !path.GetPath().isEmpty() && !path.GetName().isEmpty();
    };
    // An empty text means that there is no problem. Only the folder is reported here, though a row
    // without a name is incomplete too.
    options.problem = [](const TSearchPath& path) {
        return path.GetPath().isEmpty() ? Text(text::SearchPathLacksFolder) : QString();
    };
    page.AddWide(MakeTable(config.SearchPaths, options));
}

// Tells whether the folder or one below it has a file whose name begins with I. Any such file
// counts, whatever is in it. The search ends at the first hit, but a large tree without one is
// walked completely. An empty path gives false before the disk is touched.
bool HoldsImages(const QString& folder)
{
    return !folder.isEmpty()
        && QDirIterator(
            ResolvePath(folder), {QStringLiteral("I*")}, QDir::Files, QDirIterator::Subdirectories)
               .hasNext();
}

// The text shown for an archive that cannot be used as it is, or an empty one. The missing path
// has to be tested first, so that an empty one never gets to ResolvePath.
QString ProblemOf(const TOnlineArchive& archive)
{
    if (archive.path.isEmpty())
        return QStringLiteral("Warning! No Path definded!");
    return QDir(ResolvePath(archive.path)).exists() ? QString()
                                                    : QStringLiteral("Warning! Path is not available");
}

// Why the archive may not be changed that way: images are moved into its folder, and looked for there.
QString WhyNot(const TOnlineArchive& old, const TOnlineArchive& changed)
{
    // Changes of the name alone are always allowed. The tests below concern only a new folder.
    if (changed.path == old.path)
        return {};
    if (IsForeignPath(changed.path))
        return Text(text::FolderNotCreated).arg(changed.path);
    // Asks OnlineArchiveConfig() and not the list on the page: an archive that was only added on
    // the page is not in use yet, and its folder may still be changed.
    const std::vector<TOnlineArchive> inForce = OnlineArchiveConfig().Archives;
    const bool isUsed = std::ranges::find(inForce, old.path, &TOnlineArchive::path) != inForce.end();
    // The search on the disk comes last and only for a folder in use, because it can take long.
    // The message names the archive by its old name, under which the user knows it.
    return isUsed && HoldsImages(old.path) ? Text(text::ArchiveFolderChanged).arg(old.name) : QString();
}

// Names are what tells archives apart.
void MakeNameUnique(std::vector<TOnlineArchive>& archives, int row)
{
    // A negative row stands for no row, and there is no name to correct.
    if (row < 0)
        return;
    // An archive without a name gets a general one, which then has to be unique like any other.
    // The copy is needed since the row's own name is replaced below.
    const QString name = archives[row].name.isEmpty() ? QStringLiteral("Online Archive") : archives[row].name;
    // A candidate is taken if another row has it. The row itself is left out by its address;
    // otherwise its present name would clash with itself and change at every correction.
    archives[row].name = UniqueName(name, [&](const QString& candidate) {
        return std::ranges::any_of(archives, [&](const TOnlineArchive& archive) {
            return &archive != &archives[row] && archive.name == candidate;
        });
    });
}

// The active archive is known by its name, and stays active under another one.
void KeepActive(TOnlineArchiveConfig& config, const std::vector<TOnlineArchive>& old,
    const std::vector<TOnlineArchive>& list)
{
    const auto has = [](const std::vector<TOnlineArchive>& archives, const QString& name) {
        return std::ranges::find(archives, name, &TOnlineArchive::name) != archives.end();
    };
    // The name is still there, so nothing has to follow.
    if (has(list, config.ActiveArchive))
        return;
    // The active archive as it was before the change; its folder is what identifies it under a new
    // name.
    const auto before = std::ranges::find(old, config.ActiveArchive.Get(), &TOnlineArchive::name);
    const auto renamed = std::ranges::find_if(list, [&](const TOnlineArchive& archive) {
        // An archive is the renamed one if it has the folder of the active one and a name that is
        // new. Let A in x/ be active and B be in y/: when A becomes C, C has the folder x/ and was
        // not in the old list, so C becomes active. The test for a new name keeps out an archive
        // that had the same folder before.
        return before != old.end() && archive.path == before->path && !has(old, archive.name);
    });
    // If the active archive was deleted, the first of the list takes its place, and in an empty
    // list no archive is active.
    if (renamed != list.end())
        config.ActiveArchive = renamed->name;
    else
        config.ActiveArchive = list.empty() ? QString() : list.front().name;
}

// Adds the table of archives and links its rules: WhyNot refuses changes, ProblemOf warns,
// MakeNameUnique corrects the changed row.
void AddArchives(TConfigPage& page, TOnlineArchiveConfig& config)
{
    TableOptions<TOnlineArchive> options;
    options.columns = {
        {{.title = text::Name, .maxLength = 40},
            [](const TOnlineArchive& archive) { return QVariant(archive.name); },
            [](TOnlineArchive& archive, const QVariant& text) { archive.name = text.toString(); }},
        {{.title = text::Folder, .kind = CellKind::Folder, .maxLength = 255},
            [](const TOnlineArchive& archive) { return QVariant(archive.path); },
            [](TOnlineArchive& archive, const QVariant& text) {
                archive.path = text.toString();
                // Folders are kept with a separator at the end: "D:/Images" becomes "D:/Images/",
                // and one that ends in either kind of slash stays as it is. An empty path must
                // stay empty, as isComplete and ProblemOf recognise a missing folder by that.
                if (!archive.path.isEmpty() && !archive.path.endsWith(u'/') && !archive.path.endsWith(u'\\'))
                    archive.path += u'/';
            }}};
    options.make = [] { return TOnlineArchive(); };
    options.isComplete = [](const TOnlineArchive& archive) { return !archive.path.isEmpty(); };
    options.refusal = WhyNot;
    options.problem = ProblemOf;
    // The question is put only when the folder holds images; otherwise the archive may go at once.
    options.mayDelete = [](const TOnlineArchive& archive) {
        return !HoldsImages(archive.path) || AskYesNo(Text(text::ArchiveFolderHasFiles).arg(archive.name));
    };
    options.correct = MakeNameUnique;
    // A binding of its own instead of the plain setting, because each new list must also bring the
    // active archive up to date.
    const Binding<std::vector<TOnlineArchive>> binding{[&config] { return config.Archives.Get(); },
        [&config](const std::vector<TOnlineArchive>& list) {
            // The old list has to be copied before it is overwritten: KeepActive needs it to find
            // the folder of the active archive.
            const std::vector<TOnlineArchive> old = config.Archives;
            config.Archives = list;
            KeepActive(config, old, list);
        }};
    page.AddWide(MakeTable(std::make_unique<TListModel<TOnlineArchive>>(binding, options)));
}

void AddArchiveHint(TConfigPage& page, TOnlineArchiveConfig&)
{
    auto* hint = new QLabel(Text(text::ArchiveIsForOneDatabase));
    hint->setWordWrap(true);
    page.AddWide({hint});
}

// The choices are the archives of the table above.
void AddActiveArchive(TConfigPage& page, TOnlineArchiveConfig& config)
{
    // textActivated is sent only for a choice of the user, so filling the box below does not write
    // to the configuration.
    auto* box = new QComboBox;
    QObject::connect(
        box, &QComboBox::textActivated, box, [&config](const QString& name) { config.ActiveArchive = name; });
    // The names are read again at each show, since the table can add, rename or delete archives
    // meanwhile. If the active one is not among them, indexOf gives -1 and the box shows no
    // choice.
    page.AddField(text::ArchiveHeading, {box, [box, &config] {
                                             QStringList names;
                                             for (const TOnlineArchive& archive : config.Archives.Get())
                                                 names << archive.name;
                                             box->clear();
                                             box->addItems(names);
                                             box->setCurrentIndex(
                                                 static_cast<int>(names.indexOf(config.ActiveArchive)));
                                             box->setMinimumWidth(box->fontMetrics().averageCharWidth() * 30);
                                         }});
}

// Adds the check box for archiving at night, with a note that appears when it is on but no active
// archive is found. Without that note the setting would look effective.
void AddEveryNight(TConfigPage& page, TOnlineArchiveConfig& config)
{
    page.AddWide(MakeCheckBox(Text(text::ArchiveEveryNight), BindingOf(config.Active)));
    const Editor note = MakeNote([] { return Text(text::NothingIsArchived); });
    page.AddWide({note.widget, [note, &config] {
                      note.show();
                      // This follows the note's own show, so that the condition has the last word
                      // on whether it is visible.
                      note.widget->setVisible(config.Active && !config.GetActiveArchive());
                  }});
}

// All 48 half hours of a day, from 0:00 to 23:30. For half = 17 the hour is 17 / 2 = 8 and the
// minute 17 % 2 * 30 = 30, which is 8:30. There is no 24:00; midnight is the first entry.
std::vector<Choice<QTime>> HalfHours()
{
    std::vector<Choice<QTime>> times;
    for (int half = 0; half < 48; ++half) {
        const QTime time(half / 2, half % 2 * 30);
        times.push_back({DisplayText(time), time});
    }
    return times;
}

QString AgeText(const int& days)
{
    return QString::number(days) + u' ' + Text(text::Days);
}

// The ages offered for archiving, from one day to ten years. Values are days, with a month counted
// as 30 and a year as 365, so 6 months are 180 and 2 years 730.
std::vector<Choice<int>> Ages()
{
    struct Row
    {
        int number;
        text::Number unit;
        int days;
    };
    // The unit is kept apart from the number of days so that singular and plural can have texts of
    // their own.
    constexpr Row kRows[] = {{1, text::Day, 1}, {14, text::Days, 14}, {1, text::Month, 30},
        {2, text::Months, 60}, {3, text::Months, 90}, {6, text::Months, 180}, {1, text::Year, 365}};
    std::vector<Choice<int>> ages;
    for (const auto& [number, unit, days] : kRows)
        ages.push_back({QStringLiteral("%1 %2").arg(number).arg(Text(unit)), days});
    for (int years = 2; years <= 10; ++years)
        ages.push_back({QStringLiteral("%1 %2").arg(years).arg(Text(text::Years)), years * 365});
    return ages;
}

// Shows the information on the last run, read from the configuration by section and key, and a
// button that opens the folder of the logs.
void AddLastRun(TConfigPage& page, TOnlineArchiveConfig& config)
{
    page.AddField(text::ArchiveStatus, MakeStatus([&config] {
        return config.ReadStringValue(
            QStringLiteral("ONLINEARCHIVE_GENERAL"), QStringLiteral("LastScheduledInfo"), {});
    }));
    auto* button = new QPushButton(Text(text::OpenTheLogFolder));
    // Without this, the Enter key in a dialog could press the button.
    button->setAutoDefault(false);
    const QString folder = DataPath(QStringLiteral("Logs/OnlineArchive"));
    QObject::connect(button, &QPushButton::clicked, button,
        [folder] { QDesktopServices::openUrl(QUrl::fromLocalFile(folder)); });
    // Whether the folder exists is tested at each show, so the button becomes usable once there
    // are logs.
    page.AddField(text::LogFiles, {button, [button, folder] { button->setEnabled(QDir(folder).exists()); }});
}

// Adds the archive's folder. With a fixed folder the field is disabled but still shows the path.
void AddArchiveFolder(TConfigPage& page, TArchiveConfig& config)
{
    const Editor field = MakeEditor(BindingOf(config.ArchiveMainDir), kFolder);
    page.AddField(text::ArchiveFolder,
        {field.widget,
            [field, &config] {
                field.show();
                field.widget->setEnabled(!config.FixedArchiveDir);
            },
            field.store});
}

// Turns the entries of the configuration into choices of a field, in the same order.
std::vector<Choice<int>> ChoicesOf(const std::vector<ArchiveChoice>& list)
{
    std::vector<Choice<int>> choices;
    for (const auto& [name, value] : list)
        choices.push_back({name, value});
    return choices;
}

// The fields offer what the configuration's file says.
void AddDiscChoices(TConfigPage& page, TArchiveConfig& config)
{
    // The choices come from ArchiveConfig(), while the chosen value goes to the configuration of
    // the page. The function for names writes a size such as 4700 as "4700MB".
    page.AddField(text::MediumSize,
        MakeChoice(BindingOf(config.MediaSizeInMB),
            {.choices = ChoicesOf(ArchiveConfig().MediaSizes),
                .name = [](const int& size) { return QStringLiteral("%1MB").arg(size); }}));
    page.AddField(text::AgeInDays,
        MakeChoice(BindingOf(config.MinimumAgeInDays), {.choices = ChoicesOf(ArchiveConfig().MinAges)}));
}

// How full a disc has to be to be written without a question. Hardly any disc is emptier than 1 percent: that
// stands for never.
std::vector<Choice<int>> ConfirmLevels()
{
    // Eight choices: 1 for never, then 10 to 70 percent in steps of 10.
    std::vector<Choice<int>> levels = {{Text(text::NeverAsk), 1}};
    for (int percent = 10; percent <= 70; percent += 10)
        levels.push_back({QStringLiteral("%1%").arg(percent), percent});
    return levels;
}

}

// The rows for the three pages. Start and end of the nightly run use the same half hours, and
// nothing here requires the end to be later than the start.
std::vector<PageRow> FolderPages()
{
    using Paths = TPaths;
    using Online = TOnlineArchiveConfig;
    using Archive = TArchiveConfig;

    return {
        {.name = "SearchpathConfigForm",
            .title = text::SearchPaths,
            .make = EditCopy<Paths>(Config<Paths>,
                {
                    {AddSearchPaths},
                    {text::SearchPathForStations, &Paths::UsePathsForQR},
                })},
        {.name = "OnlineArchiveConfigForm",
            .title = text::OnlineArchivePage,
            .make = EditCopy<Online>(OnlineArchiveConfig,
                {
                    {AddArchives},
                    {AddArchiveHint},
                    {AddActiveArchive},
                    {AddEveryNight},
                    {text::Between, &Online::ScheduledStart, {.choices = HalfHours()}},
                    {text::RuleJoinAnd, &Online::ScheduledEnd, {.choices = HalfHours()}},
                    {text::OlderThan, &Online::MinAgeInDays, {.choices = Ages(), .name = AgeText}},
                    {AddLastRun},
                })},
        {.name = "ArchiveConfigForm",
            .title = text::Archive,
            .make = EditCopy<Archive>(ArchiveConfig,
                {
                    {AddArchiveFolder},
                    {text::Compression, &Archive::UseCompression,
                        {.choices = {{Text(text::CompressionOn), true},
                             {Text(text::CompressionOff), false}}}},
                    {AddDiscChoices},
                    {text::AskWhenLessFull, &Archive::ConfirmLevel,
                        {.choices = ConfirmLevels(),
                            .name = [](const int& percent) { return QStringLiteral("%1%").arg(percent); }}},
                })},
    };
}
