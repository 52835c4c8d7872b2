/*
 * Checks how printer parameters are stored, shared and changed. The PrinterFile tests write or
 * build the ini file, change it through a TDICOMPrinterList, and load a fresh list to see what
 * really reached the disk. Two lists loaded side by side play two programs, each with its own
 * memory of the file, so that their changes have to be merged when stored. The remaining tests
 * need no file: they cover choices, media and presets of a single TPrintParam, the texts on a
 * film, film sizes and the explanation of status terms.
 */
#include "foundation/dicom/Dataset.h"
#include "foundation/ini/Serializer.h"
#include "foundation/services/PluginServices.h"
#include "platform/DataFolder.h"
#include "print/film/DicomPrinters.h"
#include "print/parameters/Placeholders.h"
#include "print/parameters/PrinterStatus.h"
#include "support/ConfigFiles.h"
#include "support/FullDisk.h"
#include "support/ScopedService.h"
#include "support/TestLog.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

// Creates the folder before each test and deletes the printer file afterwards, so that no test
// finds the printers of another.
class PrinterFile : public testing::Test
{
protected:
    PrinterFile() { QDir().mkpath(DataPath(kConfigFolder)); }
    ~PrinterFile() override { QFile::remove(DataPath(kPrintDefIni)); }

    // Each call gives a list of its own that knows only what the file holds now. This is how the
    // tests tell stored values from those that are merely in memory.
    static std::unique_ptr<TDICOMPrinterList> Load()
    {
        auto list = std::make_unique<TDICOMPrinterList>();
        list->LoadPrinters();
        return list;
    }

    const ConfigFiles m_files{GetExeDir()};
};

const QString kFile = kPrintDefIni;

}

TEST_F(PrinterFile, IsReadBackAsWritten)
{
    // "Colour" is no key that the parameters know. It has to outlive the rewriting of the file all
    // the same.
    m_files.Write(kFile, "[Lab]\r\nHost=film\r\nColour=blue\r\n");
    const auto list = Load();
    // The name becomes the heading of a section, so its brackets and its letters beyond ASCII must
    // survive that.
    TPrintParam params(QStringLiteral("Łódź [2]"));
    for (int i = 0; i < 40; ++i) {
        // The densities run from 50 to 89, which makes each preset different. Their names contain
        // a semicolon, the very character that separates the fields of a stored preset.
        params.Choose(PrintList::BorderDensities, QString::number(50 + i));
        EXPECT_TRUE(params.AddPreset(params.MakePreset(QStringLiteral("Thorax; %1").arg(i))));
    }
    TFilmSizeID a4(QStringLiteral("A4"));
    a4.SetSize(20, 10, 600, FilmUnit::Centimeter);
    a4.AllowMedium(QStringLiteral("PAPER"), false);
    params.SetFilmSize(a4);
    list->AddPrinter(params);
    TPrintParam paper = list->GetPaper();
    paper.Choose(PrintList::FilmOrientations, QStringLiteral("LANDSCAPE"));
    list->ChangePaper(paper);

    const auto again = Load();
    EXPECT_EQ(again->GetPrinterNames(), QStringList({"Lab", params.name}));
    EXPECT_EQ(again->FindPrinter(params.name)->GetParams(), params);
    EXPECT_EQ(again->GetPaper(), paper);
    EXPECT_TRUE(m_files.Section(kFile, "Lab").contains("Colour=blue"));

    // With 2 of 40 presets left, the entries of the other 38 must go from the file, or they would
    // be read again.
    params.presets.resize(2);
    again->ChangePrinter(*again->FindPrinter(params.name), params);
    EXPECT_EQ(Load()->FindPrinter(params.name)->GetParams().presets.size(), 2u);
}

TEST_F(PrinterFile, TwoProgramsKeepWhatEachHasChanged)
{
    const auto first = Load();
    first->AddPrinter(TPrintParam("Lab"));
    const auto second = Load();
    // The parameters are copied, altered and handed back, so that ChangePrinter can compare them
    // with the former ones and store the difference.
    TPrintParam moved = second->FindPrinter("Lab")->GetParams();
    moved.port = 4242;
    second->ChangePrinter(*second->FindPrinter("Lab"), moved);
    // This list hasn't read the new port and still hands over 104. Being unchanged here, that
    // value must not overwrite the 4242 in the file.
    TPrintParam chosen = first->FindPrinter("Lab")->GetParams();
    chosen.AddPreset(chosen.MakePreset("Thorax"));
    chosen.Choose(PrintList::Priorities, "HIGH");
    first->ChangePrinter(*first->FindPrinter("Lab"), chosen);
    chosen.port = 4242;
    EXPECT_EQ(Load()->FindPrinter("Lab")->GetParams(), chosen);

    // The user sees the new address, and can set it back. What the other adds to the presets stays, too.
    second->LoadChanges(*second->FindPrinter("Lab"));
    TPrintParam added = second->FindPrinter("Lab")->GetParams();
    added.AddPreset(added.MakePreset("Knee"));
    second->ChangePrinter(*second->FindPrinter("Lab"), added);
    chosen.AddPreset(added.presets.back());
    first->LoadChanges(*first->FindPrinter("Lab"));
    EXPECT_EQ(first->FindPrinter("Lab")->GetParams(), chosen);
    // 104 is the port the printer began with. After the reload it counts as a change again and has
    // to be stored.
    chosen.port = 104;
    first->ChangePrinter(*first->FindPrinter("Lab"), chosen);
    EXPECT_EQ(Load()->FindPrinter("Lab")->GetParams(), chosen);
}

// Their windows were open at the same time, so that neither has read what the other stored.
TEST_F(PrinterFile, TwoProgramsKeepThePresetsOfEachOther)
{
    Load()->AddPrinter(TPrintParam("Lab"));
    const auto first = Load();
    const auto second = Load();
    // Starts from what this list has in memory, which may be behind the file. That is the point of
    // the test.
    const auto change = [](TDICOMPrinterList& list, const std::function<void(TPrintParam&)>& change) {
        TPrintParam params = list.FindPrinter("Lab")->GetParams();
        change(params);
        list.ChangePrinter(*list.FindPrinter("Lab"), params);
    };
    const auto add = [&](TDICOMPrinterList& list, const QString& name, int copies = 1) {
        change(list, [&](TPrintParam& params) {
            params.numberOfCopies = copies;
            EXPECT_TRUE(params.AddPreset(params.MakePreset(name)));
        });
    };
    const auto namesOf = [](const TDICOMPrinterList& list) {
        QStringList names;
        for (const TPrintPreset& preset : list.FindPrinter("Lab")->GetParams().presets)
            names << preset.name;
        return names.join(u' ');
    };
    add(*first, "Thorax");
    // The second list has never seen "Thorax", yet storing "Knee" must not drop it.
    add(*second, "Knee");
    add(*first, "Hand");
    EXPECT_EQ(namesOf(*first), "Thorax Knee Hand");
    // Only "Knee" is missing against what this list knew, so only "Knee" is deleted from the file.
    change(*second, [](TPrintParam& params) {
        std::erase_if(params.presets, [](const TPrintPreset& preset) { return preset.name == "Knee"; });
    });
    // The first list still remembers "Knee". As it didn't add it just now, storing "Skull" must
    // not bring it back.
    add(*first, "Skull");
    EXPECT_EQ(namesOf(*Load()), "Thorax Hand Skull");
    // AddPreset succeeds because this list doesn't know the other "Skull". The clash appears only
    // on storing, and as 3 copies differ from 1, both are kept and the later one is renamed.
    add(*second, "Skull", 3); // by chance, and otherwise
    EXPECT_EQ(namesOf(*Load()), "Thorax Hand Skull Skull(2)");
}

TEST_F(PrinterFile, APrinterThatAnotherProgramDeletesStaysDeleted)
{
    m_files.Write(kFile, "[Lab]\r\nPort=1\r\n[Ward]\r\nPort=1\r\n");
    const auto first = Load();
    // Held by a shared pointer, so the object can still be used after its section has gone from
    // the file.
    const PrinterPtr lab = first->FindPrinter("Lab");
    TPrintParam chosen = lab->GetParams();
    Load()->DeletePrinter("Lab");

    // Saving the whole list is the silent case: the deleted printer is left out, without an
    // exception, and "Ward" is untouched.
    chosen.numberOfCopies = 2;
    lab->SetParams(chosen);
    first->SavePrinters();
    EXPECT_EQ(Load()->GetPrinterNames(), QStringList("Ward"));

    // Who works on its settings hears of it.
    EXPECT_THROW(first->LoadChanges(*lab), Exception);
    TPrintParam moved = chosen;
    moved.port = 2;
    // A refused change must not reach the object either, so it keeps the parameters set before.
    EXPECT_THROW(first->ChangePrinter(*lab, moved), Exception);
    EXPECT_EQ(lab->GetParams(), chosen);
    // Deleting the stale entry first makes the name free in this list, so that the printer can be
    // stored again on purpose.
    first->DeletePrinter("Lab");
    first->AddPrinter(moved);
    EXPECT_EQ(Load()->FindPrinter("Lab")->GetParams(), moved);
}

// Else the films of the one would go to the address of the other.
TEST_F(PrinterFile, TwoProgramsAddNoPrinterUnderOneName)
{
    const auto first = Load();
    const auto second = Load();
    TPrintParam params("Lab");
    params.host = "ct-room";
    first->AddPrinter(params);
    // The second list was loaded when there was no printer, so the answer must come from the file
    // as it is now. Case doesn't count.
    EXPECT_FALSE(second->IsNameFree("lab"));
    params.host = "ward";
    EXPECT_THROW(second->AddPrinter(params), Exception);
    EXPECT_TRUE(second->GetPrinters().empty());
    EXPECT_EQ(Load()->FindPrinter("Lab")->GetParams().host, "ct-room");

    // Both have looked whether the name is free before one of them stores its printer.
    for (int i = 0; i < 5; ++i) {
        QFile::remove(DataPath(kFile));
        std::atomic<int> ready = 0;
        std::atomic<int> added = 0;
        const auto add = [&] {
            TDICOMPrinterList list;
            ++ready;
            // Both threads wait here until the other has its list, so that they try to add at
            // nearly the same moment.
            while (ready < 2)
                std::this_thread::yield();
            // The one that comes second gets an exception, as expected. Let out of the thread it
            // would end the program.
            try {
                list.AddPrinter(params);
                ++added;
            } catch (const Exception&) {
            }
        };
        {
            // The threads are joined at the end of this block, so the count below is final.
            const std::jthread one(add);
            const std::jthread other(add);
        }
        EXPECT_EQ(added, 1);
    }
}

// Another program replaces the machine while this one runs.
TEST_F(PrinterFile, APrinterThatIsAddedAnewHasNothingOfTheFormerOne)
{
    Load()->AddPrinter(TPrintParam("Lab"));
    const auto first = Load();
    const PrinterPtr lab = first->FindPrinter("Lab");
    TPrintParam params = lab->GetParams();
    params.AddPreset(params.MakePreset("Thorax"));
    first->ChangePrinter(*lab, params);

    const auto second = Load();
    // Deleted and added under the same name, the printer looks merely changed to the first list.
    // Merging would keep the "Thorax" preset of the old machine.
    second->DeletePrinter("Lab");
    TPrintParam anew("Lab");
    anew.port = 4242;
    anew.maxDensity = 350;
    anew.supports12BitPrint = false;
    anew.Allow(PrintList::FilmSizes, "A4", false);
    anew.Choose(PrintList::Priorities, "HIGH");
    second->AddPrinter(anew);
    first->LoadChanges();
    // The pointer taken before the exchange now shows the new printer, in all values.
    EXPECT_EQ(lab->GetParams(), anew);
}

TEST_F(PrinterFile, OneBadValueLeavesTheRest)
{
    // Each line mixes good and bad parts. Of the film sizes only A3 goes, as its measures are no
    // numbers; empty polarities are skipped and blanks trimmed; 0x20 is read as 32; a port that is
    // no number leaves 104.
    m_files.Write(kFile,
        "[Windows parameters]\r\nFilmSizeIDs=A3{axb:300}; A4{2000x3000:300,PAPER}\r\nPolarities=;NORMAL; \r\n"
        "MinDensity=0x20\r\nPort=none\r\nDisplayFormatIDs=SLIDE; ROW\\2,1\r\nCurrentDisplayFormatID=SLIDE\r\n"
        "Preset#1=Old\r\nPreset#2=A;B;;;;;;;;;;3\r\nPreset#3=C; ; ; ; ; ; ; ; ; ; ; x\r\n"
        "Preset#4=D; ; ; ; ; ; ; ; ; ; ; 1;\r\n");
    TPrintParam paper = Load()->GetPaper();
    EXPECT_EQ(paper[PrintList::FilmSizes].allowed, QStringList("A4"));
    EXPECT_EQ(paper.GetFilmSize("A4").width, 2000);
    EXPECT_EQ(paper[PrintList::Polarities].allowed, QStringList("NORMAL"));
    EXPECT_TRUE(paper[PrintList::Trimmings].allowed.isEmpty());
    EXPECT_EQ(paper.minDensity, 32);
    EXPECT_EQ(paper.port, 104);
    // "SLIDE" is refused although the file both allows and selects it, and the remaining format
    // takes its place.
    paper.Choose(PrintList::DisplayFormats, "SLIDE");
    EXPECT_EQ(paper[PrintList::DisplayFormats].current, "ROW\\2,1");
    // "Old" has no fields and "C" ends in something that is no number. "A" and "D" move together,
    // so "D" is at 1 despite its number 4.
    ASSERT_EQ(paper.presets.size(), 2u);
    EXPECT_EQ(paper.presets[0][PrintList::DisplayFormats], "B");
    EXPECT_EQ(paper.presets[1].name, "D");
}

TEST_F(PrinterFile, IsLoadedOnceUnderTwoInterfaces)
{
    m_files.Write(kFile, "[Lab]\r\nPort=1\r\n");
    const auto log = std::make_shared<TestLog>();
    // Registered before the initialisation, so that warnings of a second loading would be caught.
    const ScopedService<ILogMessage> service{log};
    const auto printers = std::make_shared<TDICOMPrinterList>();
    // One object stands behind both services. InitializeAll may meet it twice but must load it
    // once, or "Lab" could be listed again.
    const ScopedService<TDICOMPrinterList> list{printers};
    const ScopedService<IUnfinishedWork> work{printers};
    TPluginServices::Instance().InitializeAll();
    EXPECT_EQ(printers->GetPrinterNames(), QStringList("Lab"));
    EXPECT_EQ(log->warnings, QStringList());
}

TEST_F(PrinterFile, EachFilmSizeKeepsItsMedium)
{
    m_files.Write(kFile,
        "[Lab]\r\nFilmSizeIDs=14INX17IN{10x10:300,BLUE FILM,PAPER}; A4{10x10:300,PAPER,BLUE FILM}\r\n"
        "CurrentFilmSizeID=14INX17IN\r\n");
    // First an empty choice is stored, then a real one, each through a fresh list, so the second
    // has to replace what the first left in the file.
    for (const char* medium : {"", "BLUE FILM"}) {
        const auto list = Load();
        TPrintParam params = list->FindPrinter("Lab")->GetParams();
        params.ChooseMedium(medium);
        list->ChangePrinter(*list->FindPrinter("Lab"), params);
    }
    TPrintParam params = Load()->FindPrinter("Lab")->GetParams();
    EXPECT_EQ(params.GetMedium(), "BLUE FILM");
    // The choice of "BLUE FILM" belonged to the other size. A4 has its own order, in which "PAPER"
    // comes first.
    params.Choose(PrintList::FilmSizes, "A4");
    EXPECT_EQ(params.GetMedium(), "PAPER");
    params.Choose(PrintList::FilmSizes, "10INX12IN");
    EXPECT_EQ(params.GetMedium(), "") << "the printer doesn't have that size";
}

// The name of a printer is that of its section, and that of its folder.
TEST_F(PrinterFile, NamesAreSafeAndUnique)
{
    // Characters unfit for a folder are dropped from the names, so "A:B" and "AB" collide, and the
    // section that is really called "AB" wins with port 2. Names of which nothing usable is left
    // are skipped, as is "lab" after "LAB". The default parameters are no printer.
    m_files.Write(kFile,
        "[A:B]\r\nPort=1\r\n[AB]\r\nPort=2\r\n[..]\r\n[ / ]\r\n[LAB]\r\nPort=3\r\n[lab]\r\n"
        "[default parameters]\r\nPort=4\r\n[C?]\r\nPort=5\r\n");
    const auto list = Load();
    EXPECT_EQ(list->GetPrinterNames(), QStringList({"AB", "LAB", "C"}));
    EXPECT_EQ(list->FindPrinter("AB")->GetParams().port, 2);
    EXPECT_EQ(list->FindPrinter("C")->GetParams().port, 5);
    EXPECT_EQ(list->GetDefaults().port, 4);
    // Taken are names that differ only in case, the headings used for other purposes, and whatever
    // couldn't be a folder as it stands.
    for (const char* taken : {"ab", "Lab", "WINDOWS PARAMETERS", "..", "", "a/b", " x"})
        EXPECT_FALSE(list->IsNameFree(taken)) << taken;
    EXPECT_TRUE(list->IsNameFree("Lab 2"));
    // "[A:B]" has to go along with "[AB]", or the next loading would turn it into a printer "AB"
    // again.
    list->DeletePrinter("AB");
    EXPECT_EQ(Load()->GetPrinterNames(), QStringList({"LAB", "C"}));
}

TEST_F(PrinterFile, WhatCantBeStoredIsNotInForce)
{
    const auto list = Load();
    list->AddPrinter(TPrintParam("Lab"));
    const QByteArray before = m_files.Read(kFile);
    TPrintParam changed("Lab");
    changed.port = 4;
    {
        // Limited to this block, so that the checks after it can read the file normally.
        const FullDisk disk(1024);
        EXPECT_THROW(list->ChangePrinter(*list->FindPrinter("Lab"), changed), EInOutError);
        EXPECT_THROW(list->AddPrinter(TPrintParam("Other")), EInOutError);
    }
    EXPECT_EQ(list->FindPrinter("Lab")->GetParams().port, 104);
    EXPECT_FALSE(list->FindPrinter("Other"));
    // The file is compared byte by byte, so a failed attempt may not leave it cut off or half
    // written.
    EXPECT_EQ(m_files.Read(kFile), before);
}

TEST(PrintParam, ChoicesKeepToWhatIsAllowed)
{
    TPrintParam params;
    // Forbidding the current value moves the choice to one that is still allowed. When none is
    // left, the choice is empty.
    params.Allow(PrintList::FilmOrientations, "PORTRAIT", false);
    EXPECT_EQ(params[PrintList::FilmOrientations].current, "LANDSCAPE");
    params.Allow(PrintList::FilmOrientations, "LANDSCAPE", false);
    EXPECT_EQ(params[PrintList::FilmOrientations].current, "");

    // Numbers are rounded, 120.6 to 121, and kept between 20 and 300, so 500 becomes 300. Where
    // numbers aren't taken, 500 is an unknown word like "grey", and both give "BLACK" instead of
    // keeping the former choice. An empty value stays empty.
    const std::tuple<const char*, bool, const char*> densities[] = {{"500", true, "300"}, {"7,5", true, "20"},
        {"120.6", true, "121"}, {"WHITE", true, "WHITE"}, {"500", false, "BLACK"}, {"grey", true, "BLACK"},
        {"", true, ""}};
    for (const auto& [value, takesNumbers, chosen] : densities) {
        params[PrintList::BorderDensities].takesNumbers = takesNumbers;
        params.Choose(PrintList::BorderDensities, value);
        EXPECT_EQ(params[PrintList::BorderDensities].current, chosen) << value;
    }
}

TEST(PrintParam, ThePrinterChoosesTheMediumUntilSomebodyDoes)
{
    TPrintParam params;
    EXPECT_EQ(params.GetMedium(), "");
    params.ChooseMedium("BLUE FILM");
    // A4 has no choice of its own yet, so it takes over the medium chosen before.
    params.Choose(PrintList::FilmSizes, "A4");
    EXPECT_EQ(params.GetMedium(), "BLUE FILM");
    params.ChooseMedium("PAPER");
    // "PAPER" was chosen for A4 only, so this size shows its former medium again.
    params.Choose(PrintList::FilmSizes, "14INX17IN");
    EXPECT_EQ(params.GetMedium(), "BLUE FILM");
    // An empty medium withdraws the choice and leaves it to the printer again.
    params.ChooseMedium({});
    EXPECT_EQ(params.GetMedium(), "");
}

TEST(FilmTexts, TheNameIsShortenedLast)
{
    TDataset header;
    header.SetString(tag::PatientName, "Hohenlohe^Maximiliane");
    header.SetString(tag::StudyDescription, "Computed tomography of the thorax and abdomen");
    const auto fill = [&](const QString& text) { return FillPlaceholders(text, {&header}, 1, 40); };
    const QString name = FillPlaceholders("%PATIENTNAME%", {&header}, 1, 40);
    const QString both = fill("%STUDYDESCRIPTION% %PATIENTNAME%");
    // The text must fill the 40 characters exactly: the description gives way and gets the dots,
    // while the name stays whole at the end.
    EXPECT_EQ(both.size(), 40);
    EXPECT_TRUE(both.startsWith("Computed ") && both.endsWith("... " + name)) << both.toStdString();
    // Here the fixed text alone is too long. The name moves to the front, so that the cut at the
    // end can't reach it.
    EXPECT_TRUE(fill(QString(60, 'x') + " %PATIENTNAME%").startsWith(name + " xxx"));

    header.SetString(tag::PatientName, "Max");
    header.SetString(tag::PatientID, "PAT-2027-0000001234");
    // Complete, the text would have 42 characters. It happens to begin with "Max" itself, which
    // must not pass for the name of the patient.
    EXPECT_EQ(fill("Maxillofacial Surgery, Maxhafen Clinic %PATIENTNAME%"),
        "Max Maxillofacial Surgery, Maxhafen Clin");
    // The number takes 19 characters and a blank one, which leaves 20 for the description: 17
    // letters and blanks, and three dots.
    EXPECT_EQ(fill("%STUDYDESCRIPTION% %PATIENTID%"), "Computed tomograp... PAT-2027-0000001234");
    // Name, number and two blanks take 24 characters, so 16 of the fixed text remain.
    EXPECT_EQ(fill("Clinic of the Northern Region %PATIENTNAME% %PATIENTID%"),
        "Max PAT-2027-0000001234 Clinic of the No");
}

TEST(PrintParam, PresetsLeaveTheRestAsItIs)
{
    TPrintParam params;
    params.Choose(PrintList::FilmDestinations, "BIN_2");
    params.Choose(PrintList::BorderDensities, "WHITE");
    params.Choose(PrintList::EmptyImageDensities, {});
    // Only the display format is filled in. The empty field for the destination means "as it is",
    // so "BIN_2" stays chosen.
    TPrintPreset preset{.name = "Four", .numberOfCopies = 1};
    preset[PrintList::DisplayFormats] = "STANDARD\\2,2";
    params.UsePreset(preset);
    EXPECT_EQ(params[PrintList::DisplayFormats].current, "STANDARD\\2,2");
    EXPECT_EQ(params[PrintList::FilmDestinations].current, "BIN_2");
    EXPECT_EQ(params[PrintList::BorderDensities].current, "BLACK");
    EXPECT_EQ(params[PrintList::EmptyImageDensities].current, "");
}

TEST(PrintParam, PresetsAreMoved)
{
    // A target beyond the end means the last place, as with 0 to 9. There is no preset at 5, so
    // moving it changes nothing.
    const std::tuple<int, int, const char*> cases[] = {{1, 2, "ABCDE"}, {1, 3, "ACDBE"}, {3, 1, "ADBCE"},
        {1, 5, "ACDEB"}, {0, 9, "BCDEA"}, {4, 0, "EABCD"}, {5, 0, "ABCDE"}};
    for (const auto& [from, to, order] : cases) {
        TPrintParam params;
        for (const char* name : {"A", "B", "C", "D", "E"})
            params.AddPreset({.name = name});
        // Blanks around a name don't make it another one, so this is refused as a second "A".
        EXPECT_FALSE(params.AddPreset({.name = " A"}));
        params.MovePreset(from, to);
        QString names;
        for (const TPrintPreset& preset : params.presets)
            names += preset.name;
        EXPECT_EQ(names, order) << from << " to " << to;
    }
}

TEST(FilmSize, IsMeasuredInAnyUnit)
{
    TFilmSizeID size("A4");
    // The height comes first, then the width: 297 by 210 mm gives a height of 29.7 cm.
    size.SetSize(297, 210, 300, FilmUnit::Millimeter);
    EXPECT_EQ(size, TFilmSizeID("A4"));
    EXPECT_NEAR(size.GetHeight(FilmUnit::Centimeter), 29.7, 0.01);
    // Heights end at 10000 pixels. The next call has a width of 0 and is ignored as a whole, so
    // that height stays.
    size.SetSize(20000, 100, 300, FilmUnit::Pixel);
    EXPECT_EQ(size.height, 10000);
    size.SetSize(5, 0, 300, FilmUnit::Inch);
    EXPECT_EQ(size.height, 10000);
    // The resolution is held at 1200, and the pixels are reckoned with that: 2 inches make 2400
    // and 1 inch makes 1200. The text names the width first.
    size.SetSize(2, 1, 2400, FilmUnit::Inch);
    EXPECT_EQ(
        size.ToText(), "A4{1200x2400:1200,PAPER,CLEAR FILM,BLUE FILM,MAMMO CLEAR FILM,MAMMO BLUE FILM}");
}

TEST(PrinterStatus, IsExplained)
{
    // Terms are put together from a state, a size and a film type, with the size read in
    // centimetres for 24X30 and in inches for 8X10. Case matters, so a term in small letters is
    // unknown.
    const std::pair<const char*, const char*> terms[] = {
        {"COVER OPEN", "One or more printer or processor covers, drawers, doors are open."},
        {"EMPTY 24X30 CLR", "The 24x30 cm clear film supply magazine is empty."},
        {"LOW 8X10", "The 8x10 inch film supply magazine is low."}, {"cover open", "UNKNOWN"}};
    for (const auto& [term, text] : terms)
        EXPECT_EQ(ExplainPrinterStatus(term), text) << term;
}
