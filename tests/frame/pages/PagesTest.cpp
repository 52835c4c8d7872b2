/*
 * Tests the pages of the configuration form on a data folder that holds values the pages don't
 * offer. The fixture writes those values, then registers mouse tools and pages, so that both are
 * in place when a test opens a form. A test selects a page by its name, works on its widgets as a
 * user would, and then looks at the ini files or at the configuration in force. Files are compared
 * as flat lines of file, section and entry, so that a difference names the setting that was lost
 * or added.
 */
#include "foundation/ini/IniFile.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/actions/PluginManager.h"
#include "frame/config/folders/OnlineArchiveConfig.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/config/viewer/InstitutionConfig.h"
#include "frame/config/viewer/PatientListConfig.h"
#include "frame/pages/ConfigurationForm.h"
#include "frame/pages/RegisterPages.h"
#include "platform/DataFolder.h"
#include "support/ChangeField.h"
#include "support/ScopedService.h"
#include "support/WaitFor.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDir>
#include <QLineEdit>
#include <QPushButton>
#include <QSpinBox>
#include <QTableView>
#include <QTest>
#include <QTreeWidget>

#include <gtest/gtest.h>

namespace {

// Values that the pages don't offer, and entries that nobody can read.
const struct
{
    // Relative to the data folder and spelled like the keys that LoadFiles makes, with "Config/"
    // in front where needed. With another spelling, the lookup in WriteOddValues throws.
    const char* file;
    const char* section;
    std::vector<std::pair<const char*, const char*>> lines;
} kOddValues[] = {
    {"Display.ini", "GUIPreferences", {{"ScalingFactor", "200"}, {"AnnotationScale", "1.05"}, {"Own", "1"}}},
    {"Display.ini", "Magnifier", {{"Width", "120"}, {"Height", "250"}, {"Zoom", "3.3"}}},
    {"Display.ini", "Scoutlines", {{"ScoutMode", "2"}}},
    {"Display.ini", "HangingProtocol",
        {{"HangingProtocol#00.Modality", "CT"}, {"HangingProtocol#00.SeriesAreaColumns", "10"},
            {"HangingProtocol#00.SeriesAreaRows", "10"}, {"HangingProtocol#00.ImageColumns", "10"},
            {"HangingProtocol#00.ImageRows", "10"}, {"HangingProtocol#00.Shortcut", ""}}},
    {"Config/GlobalData.ini", "PicIndex", {{"FieldForStudySeperator", "5"}}},
    {"Config/GlobalData.ini", "MouseConfiguration", {{"Middle", "3D-CURSOR"}}},
    {"Config/Archive.ini", "ONLINEARCHIVE_GENERAL",
        {{"MinAgeInDays", "4015"}, {"ScheduledStart", "02:10:00"}, {"ActiveArchive", "5"}}},
    {"Config/Archive.ini", "ArchiveSettings", {{"MediaSizeInMB", "1234"}, {"ConfirmLevel", "33"}}},
    {"Config/WorklistSCP.ini", "WORKLIST_SCP_GENERAL", {{"IngnoreImagesOlderThanHours", "50"}}},
    {"DicomService.ini", "DICOM", {{"PDUSize", "8192"}, {"Maxconnections", "500"}}},
};

// The settings in the data folder, by the names of their files.
std::map<QString, TIniFile> LoadFiles()
{
    std::map<QString, TIniFile> files;
    // The empty prefix stands for the data folder itself. The listing doesn't descend, so a
    // further subfolder would have to be named here.
    for (const QString& folder : {QString(), QStringLiteral("Config/")})
        for (const QString& name : QDir(DataPath(folder)).entryList({"*.ini"}, QDir::Files))
            files.emplace(folder + name, TIniFile::Load(DataPath(folder + name)));
    return files;
}

// Returns void because ASSERT_TRUE needs that. A file that can't be opened fails the test, but
// ends only this function: the caller goes on.
void SaveFile(const QString& name, const TIniFile& content)
{
    QFile file(DataPath(name));
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write(content.Content());
}

// "Display.ini/Magnifier/Width=120"
QStringList Lines(const std::map<QString, TIniFile>& files)
{
    QStringList lines;
    for (const auto& [name, file] : files)
        for (const QString& section : file.Sections())
            for (const QString& line : file.Entries(section))
                lines << name + '/' + section + '/' + line;
    return lines;
}

// The lines that are not among the others, in their old order. A changed value counts as one line
// lost and one gained: when Width=120 becomes Width=100, the old lines without the new ones give
// Width=120, and the other way round Width=100.
QStringList Without(QStringList lines, const QStringList& others)
{
    lines.removeIf([&](const QString& line) { return others.contains(line); });
    return lines;
}

// Changes the files in memory and writes them back at the end. FillDataFolder comes first, since
// only files that exist by then can be found in the map.
void WriteOddValues()
{
    FillDataFolder();
    std::map<QString, TIniFile> files = LoadFiles();
    for (const auto& [name, section, lines] : kOddValues)
        for (const auto& [key, value] : lines)
            files.at(name).SetValue(section, key, value);
    // Adds seven archives. The first letter of the key chooses the pattern of the value: for 3,
    // Name becomes "3" and Path becomes "/none/3/".
    for (int i = 1; i <= 7; ++i)
        for (const char* key : {"Name", "Path"})
            files.at("Config/Archive.ini")
                .SetValue("ONLINEARCHIVE_ARCHIVELIST", QString("OnlineArchive#%1.%2").arg(i).arg(key),
                    QString(*key == 'N' ? "%1" : "/none/%1/").arg(i));
    for (const auto& [name, file] : files)
        SaveFile(name, file);
}

class Pages : public testing::Test
{
protected:
    // The member m_manager is made before this body runs, so the mouse tools go to the manager of
    // this test.
    Pages()
    {
        WriteOddValues();
        GetPluginManager()->AddMouseTools(
            {{mousetool::Zoom}, {mousetool::Pan}, {mousetool::WindowLevel}, {mousetool::Cursor3D}});
        for (const auto pages : {ViewerPages, ExchangePages, FolderPages})
            AddPages(pages());
        // This one is a single page and not a list as those above, hence the braces.
        AddPages({HangingProtocolPage()});
    }

    // The names that SelectPage takes, read from the tree of a form that is made just for this.
    // Items without a name in their user role are left out.
    static QStringList Names()
    {
        QStringList names;
        const TConfigurationForm form;
        for (QTreeWidgetItemIterator item(form.findChild<QTreeWidget*>()); *item; ++item)
            if (const QString name = (*item)->data(0, Qt::UserRole).toString(); !name.isEmpty())
                names << name;
        return names;
    }

private:
    // Every test has a fixture of its own, so tools added in one test don't show up in the next.
    const ScopedService<TPluginManager> m_manager{std::make_shared<TPluginManager>()};
};

}

// Goes through all pages twice. Merely opening them must lose no line; after that, each page is
// changed and cancelled, then changed in one field and saved. The saved file may differ only in
// that field and in what somebody else wrote meanwhile.
TEST_F(Pages, ChangeNothingButWhatTheUserChangesAndSaves)
{
    const QStringList odd = Lines(LoadFiles());
    const QStringList names = Names();
    ASSERT_FALSE(names.isEmpty());
    for (const QString& name : names) {
        // A new form for each page, which ends without Save.
        TConfigurationForm form;
        ASSERT_TRUE(form.SelectPage(name)) << name.toStdString();
    }
    // Asks only for lines that are gone or have another value. Lines that were added would pass.
    EXPECT_EQ(Without(odd, Lines(LoadFiles())), QStringList()) << "lost";

    for (const QString& name : names) {
        SCOPED_TRACE(name.toStdString());
        // Read anew for each page, because the pages before it have already saved their changes.
        const QStringList before = Lines(LoadFiles());
        TConfigurationForm form;
        form.SelectPage(name);
        EXPECT_FALSE(form.GetPage()->HasChanges());
        const auto fields = form.GetPage()->findChildren<QWidget*>();

        // Changes every field that can be changed, not just the first, so that Cancel has to bring
        // back all of them.
        const auto changed = std::ranges::count_if(fields, ChangeField);
        EXPECT_GT(changed, 0);
        EXPECT_TRUE(form.GetPage()->HasChanges());
        form.GetPage()->Cancel();
        EXPECT_FALSE(form.GetPage()->HasChanges());
        // Saving after Cancel succeeds as well, but must write the old values, including those
        // that the fields can't show.
        EXPECT_TRUE(form.GetPage()->Save());
        EXPECT_EQ(Lines(LoadFiles()), before) << "after Cancel";

        // The search is used for its side effect: it changes fields one by one and stops at the
        // first that gives the page something to save. The field it finds isn't needed.
        std::ignore = std::ranges::find_if(fields, [&](QWidget* field) {
            return ChangeField(field) && form.GetPage()->HasChanges(); // some only choose what is shown
        });
        // Brings the path into the form that LoadFiles uses, such as "Config/Archive.ini", since
        // it is compared with such lines below.
        const QString file =
            QDir(GetExeDir()).relativeFilePath(form.GetPage()->GetConfig().GetDefaultDataFile());
        // Plays another program that writes to the same file while the page is open. Save must
        // keep this entry and not write back the file as the page once read it.
        TIniFile other = TIniFile::Load(DataPath(file));
        other.SetValue("Foreign", "Key", name);
        SaveFile(file, other);
        EXPECT_TRUE(form.GetPage()->Save());
        // Normally two lines: the foreign entry and the changed setting. If an earlier page shares
        // the file, its foreign entry has the same key and is replaced, so it doesn't count again.
        const QStringList news = Without(Lines(LoadFiles()), before);
        EXPECT_TRUE(news.contains(file + "/Foreign/Key=" + name));
        // The magnifier has one choice for both its sides, and a protocol begins with several keys.
        EXPECT_GE(news.size(), 2) << news.join('\n').toStdString();
        if (name != "HangingProtocolConfigForm") {
            EXPECT_LE(news.size(), name == "MagnifierConfigForm" ? 3 : 2) << news.join('\n').toStdString();
        }
    }
}

// Return takes over the typed text without closing the form or putting it in force. Escape asks
// about the unsaved change, and the answer decides whether the form stays.
TEST_F(Pages, EnterStoresAFieldAndEscapeAsksOnce)
{
    TConfigurationForm form;
    form.SelectPage("InstitutionConfigForm");
    form.show();
    // The line can have the focus only in an active window.
    QApplication::setActiveWindow(&form);
    auto* line = form.GetPage()->findChild<QLineEdit*>();
    line->setFocus();
    // The typed text then replaces the old name instead of being added to it.
    line->selectAll();
    QTest::keyClicks(line, "Clinic");
    const QString stored = InstitutionConfig().Name;
    {
        // No answer is given here, so the question is only recorded and the form stays open. The
        // block ends these answers before the next ones take over.
        const TMessageAnswers answers;
        QTest::keyClick(line, Qt::Key_Return);
        EXPECT_EQ(answers.Texts(), QStringList());
        EXPECT_TRUE(form.isVisible());
        EXPECT_TRUE(form.GetPage()->HasChanges());
        EXPECT_EQ(InstitutionConfig().Name, stored) << "in force before it is saved";

        // Goes on behind "Clinic", so the name that is saved at the end is "Clinic 2".
        QTest::keyClicks(line, " 2");
        QTest::keyClick(line, Qt::Key_Escape);
        EXPECT_EQ(answers.Texts().size(), 1);
        EXPECT_TRUE(form.isVisible());
    }
    const TMessageAnswers save{Answer::Yes};
    QTest::keyClick(line, Qt::Key_Escape);
    EXPECT_EQ(save.Texts().size(), 1);
    EXPECT_FALSE(form.isVisible());
    EXPECT_EQ(InstitutionConfig().Name, "Clinic 2");
}

// A field that kept Escape for itself would leave the user without the question. Each field
// therefore gets the key in turn, and exactly one message must follow.
TEST_F(Pages, EscapeReachesTheWindowFromEveryField)
{
    TConfigurationForm form;
    form.show();
    QApplication::setActiveWindow(&form);
    for (const char* name : {"PicIndexConfigForm", "DicomserviceConfigForm", "HangingProtocolConfigForm"}) {
        form.SelectPage(name);
        const auto fields = form.GetPage()->findChildren<QWidget*>();
        // Does two things: it makes a change, without which Escape would have nothing to ask
        // about, and checks that the page has a field for it.
        ASSERT_NE(std::ranges::find_if(fields,
                      [&](QWidget* field) { return ChangeField(field) && form.GetPage()->HasChanges(); }),
            fields.end());
        for (QWidget* field : fields) {
            // Only fields that the user can reach with the Tab key are tried.
            if (!(field->focusPolicy() & Qt::TabFocus) || !field->isEnabled() || !field->isVisible())
                continue;
            field->setFocus();
            // New for each field, so the count starts at zero. Without an answer the form stays
            // open for the next field.
            const TMessageAnswers stay;
            QTest::keyClick(field, Qt::Key_Escape);
            EXPECT_EQ(stay.Texts().size(), 1) << name << ' ' << field->metaObject()->className();
        }
        // Otherwise selecting the next page would ask what to do with the change.
        form.GetPage()->Cancel();
    }
}

// Changes on this page take effect before they are saved. Leaving the page with the answer No must
// therefore restore the setting in force, not just drop the contents of the fields.
TEST_F(Pages, ShowChangesOfTheViewerAtOnceAndTakeThemBack)
{
    const bool before = GUIConfig().MixPatientMode;
    TConfigurationForm form;
    form.SelectPage("GUIGeneralConfigForm");
    form.GetPage()->findChild<QCheckBox*>()->click();
    EXPECT_NE(GUIConfig().MixPatientMode, before);
    const TMessageAnswers discard{Answer::No};
    EXPECT_TRUE(form.SelectPage("InstitutionConfigForm"));
    EXPECT_EQ(discard.Texts().size(), 1);
    EXPECT_EQ(GUIConfig().MixPatientMode, before);
}

// Without its first entry, the patient list can't show all modalities.
TEST_F(Pages, LettersInATableChangeTheChosenCellAlone)
{
    // Typing on the first row must leave the list as it was, while a cell with an open editor
    // takes what is typed.
    TConfigurationForm form;
    form.SelectPage("PatientListConfigForm");
    form.show();
    const QList<QTableView*> tables = form.GetPage()->findChildren<QTableView*>(); // modalities and times
    const QStringList modalities = PatientListConfig().Modalities;
    tables[0]->setCurrentIndex(tables[0]->model()->index(0, 0));
    QTest::keyClicks(tables[0], "dx");
    EXPECT_TRUE(form.GetPage()->Save());
    EXPECT_EQ(PatientListConfig().Modalities.Get(), modalities);

    const QModelIndex days = tables[1]->model()->index(1, 1);
    // The window is made active before the editor opens, because the editor needs the keyboard
    // focus.
    EXPECT_TRUE(QTest::qWaitForWindowActive(&form));
    tables[1]->setCurrentIndex(days);
    tables[1]->edit(days);
    // The combo box exists only while the cell is being edited, so it can't be looked up earlier.
    auto* const editor = tables[1]->findChild<QComboBox*>();
    QTest::keyClicks(editor, "9");
    QTest::keyClick(editor, Qt::Key_Return);
    // The model may get the value only after further events, so this waits for it.
    EXPECT_TRUE(WaitFor([&] { return days.data() == "9"; })) << days.data().toString().toStdString();
}

// The save button is clicked while the cell is still being edited, with no Return before it.
// Saving has to take over the open editor's text first.
TEST_F(Pages, WhatIsTypedInACellCanBeSavedAtOnce)
{
    TConfigurationForm form;
    form.SelectPage("PatientListConfigForm");
    form.show();
    EXPECT_TRUE(QTest::qWaitForWindowActive(&form));
    auto* const table = form.GetPage()->findChild<QTableView*>(); // of the modalities
    // The second row, because the first is the one that must not change.
    table->setCurrentIndex(table->model()->index(1, 0));
    QTest::keyClick(table, Qt::Key_F2);
    QTest::keyClicks(table->findChild<QLineEdit*>(), "XY");

    const auto buttons = form.findChildren<QPushButton*>();
    // Found by its label in the language in use, so the test doesn't depend on the language.
    const auto save = std::ranges::find(buttons, Text(text::SaveShort), &QPushButton::text);
    ASSERT_NE(save, buttons.end());
    QTest::mouseClick(*save, Qt::LeftButton);
    EXPECT_EQ(PatientListConfig().Modalities.Get().value(1), "XY");
    // Nothing is left to save, so the text in the editor was not taken for a new change
    // afterwards.
    EXPECT_FALSE((*save)->isEnabled());
}

// Images that were moved there would be lost.
TEST_F(Pages, AnArchiveWithFilesKeepsItsFolder)
{
    // The slash at the end is needed: the name of the file is appended directly below, and the
    // saved path is compared with it.
    const QString folder = DataPath("Archived/");
    TConfigurationForm form;
    form.SelectPage("OnlineArchiveConfigForm");
    QAbstractItemModel* table = form.GetPage()->findChild<QTableView*>()->model();
    const QModelIndex path = table->index(0, 1);
    // The first archive still points to a folder without files, so its path may be changed. Only
    // the file copied below fixes it.
    ASSERT_TRUE(table->setData(path, folder));
    ASSERT_TRUE(form.GetPage()->Save());
    ASSERT_TRUE(QDir().mkpath(folder));
    ASSERT_TRUE(QFile::copy(DataPath("Display.ini"), folder + "I0000001.001"));

    const TMessageAnswers answers;
    for (const char* text : {"", "/elsewhere", "C:\\Archive"})
        EXPECT_FALSE(table->setData(path, text)) << text;
    // Only the folder is fixed; the name in the first column can still be changed.
    EXPECT_TRUE(table->setData(table->index(0, 0), "Renamed"));
    // Three refusals lead to two messages, which may arrive later than the refusals themselves.
    EXPECT_TRUE(WaitFor([&] { return answers.Texts().size() == 2; }));
    EXPECT_TRUE(form.GetPage()->Save());
    EXPECT_EQ(OnlineArchiveConfig().Archives.Get().front(), (TOnlineArchive{"Renamed", folder}));
}
