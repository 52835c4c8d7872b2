// What holds for every configuration object alike.
#include "foundation/ini/IniFile.h"
#include "frame/config/ServersConfig.h"
#include "frame/config/exchange/AutoroutingConfig.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "frame/config/exchange/ViewerMailSetup.h"
#include "frame/config/exchange/WorklistSCPConfig.h"
#include "frame/config/exchange/WorklistSCUConfig.h"
#include "frame/config/folders/ArchiveConfig.h"
#include "frame/config/folders/DatabasePreferences.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/config/folders/OnlineArchiveConfig.h"
#include "frame/config/folders/Paths.h"
#include "frame/config/viewer/ColorFontConfig.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/config/viewer/HangingProtocolConfig.h"
#include "frame/config/viewer/InstitutionConfig.h"
#include "frame/config/viewer/MagnifierConfig.h"
#include "frame/config/viewer/MeasureobjectsConfig.h"
#include "frame/config/viewer/MouseConfig.h"
#include "frame/config/viewer/PatientListConfig.h"
#include "frame/config/viewer/PicIndexConfig.h"
#include "frame/config/viewer/ScoutConfig.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "support/ConfigFiles.h"

#include <gtest/gtest.h>

namespace {

// One row for each class to be tested: a name for the failure messages, its file relative to the
// data folder, and a function that makes a new object with its defaults.
struct ConfigClass
{
    const char* name;
    QString file;
    std::unique_ptr<TConfigBase> (*make)();
};

// Gives the constructors of different classes one common signature, so that they fit into the
// table as function pointers.
template <class T> std::unique_ptr<TConfigBase> Make()
{
    return std::make_unique<T>();
}

const ConfigClass kClasses[] = {
    {"ColorFont", "Display.ini", Make<TColorFontConfig>},
    {"PatientList", "Display.ini", Make<TPatientListConfig>},
    {"HangingProtocol", "Display.ini", Make<THangingProtocolConfig>},
    {"Scout", "Display.ini", Make<TScoutConfig>},
    {"GUIGeneral", "Display.ini", Make<TGUIGeneralConfig>},
    {"Magnifier", "Display.ini", Make<TMagnifierConfig>},
    {"Measureobjects", "Config/GlobalData.ini", Make<TMeasureobjectsConfig>},
    {"PicIndex", "Config/GlobalData.ini", Make<TPicIndexConfig>},
    {"Mouse", "Config/GlobalData.ini", Make<TMouseConfig>},
    {"ViewerInternal", "Config/GlobalData.ini", Make<TViewerInternalConfig>},
    {"Servers", "Config/GlobalData.ini", Make<TServersConfig>},
    {"Paths", "Config/GlobalData.ini", Make<TPaths>},
    {"DBPreferences", "Config/GlobalData.ini", Make<TDBPreferences>},
    {"MultiDatabase", "Config/Database.ini", Make<TMultiDatabaseConfig>},
    {"Institution", "Config/Institution.ini", Make<TInstitutionConfig>},
    {"OnlineArchive", "Config/Archive.ini", Make<TOnlineArchiveConfig>},
    {"Archive", "Config/Archive.ini", Make<TArchiveConfig>},
    {"Integration", "Config/Integration.ini", Make<TIntegrationConfig>},
    {"GDT", "Config/Integration.ini", Make<TGDTConfig>},
    {"WorklistSCU", "Config/WorklistSCU.ini", Make<TWorklistSCUConfig>},
    {"WorklistSCP", "Config/WorklistSCP.ini", Make<TWorklistSCPConfig>},
    {"WorklistSCPGDT", "Config/WorklistSCP.ini", Make<TWorklistSCPGDTConfig>},
    {"Autorouting", "Config/AutoRouting.ini", Make<TAutoroutingConfig>},
    {"Dicomservice", "DicomService.ini", Make<TDicomserviceConfig>},
    {"Mail", "DCMMail.ini", Make<TViewerMailSetup>},
};

// Lists as they may stand in files that have seen many years.
const struct
{
    // The whole header line with its brackets, because OldFile() compares it with complete lines.
    // The lines below it must end with a line end, as they are inserted as they stand.
    const char* section;
    QByteArray lines;
} kLists[] = {
    {"[AUTOROUTING_GENERAL]", "LastAutoroutingrulesCheck=today\n"},
    {"[AUTOROUTING_RULES]",
        "Rule#1.Name=broken\nRule#1.Active=0\nRule#1.Constraint=((nonsense\nRule#1.Action#1.ActionType="
        "TUnknownAction\n"
        "Rule#1.Action#1.Data=a,b\nRule#1.Priority=7\nRule#3.Name=no constraint\n"},
    {"[WORKLIST_SCU_GENERAL]", "LastSCUPollingInfo=ok\n"},
    {"[TRANSFERSYNTAXES]", "1.2.840.10008.1.2.5=Enabled, \"RLE Lossless\",10\n1.2.3=Enabled, \"a, b\"\n"},
    {"[SCPList]", "SCP#1.AETitle=A\nSCP#1.Node=host\nSCP#1.Port=104\nSCP#2.AETitle=no host\n"},
    {"[HangingProtocol]",
        "HangingProtocol#00.Modality=CT\nHangingProtocol#00.SeriesAreaColumns=2\nHangingProtocol#00."
        "SeriesAreaRows=1\n"
        "HangingProtocol#00.ImageColumns=1\nHangingProtocol#00.ImageRows=1\nHangingProtocol#00.Shortcut=\n"
        "HangingProtocol#00.SeriesArea#02.Columns=10\nHangingProtocol#00.SeriesArea#02.Rows=9\n"
        "HangingProtocol#01.Modality=MR\nHangingProtocol#01.ImageRows=0\n"},
    {"[Patientlist]",
        "StudydateRange#0.Text=A week\nStudydateRange#0.StartDate=Date-6\nStudydateRange#0.EndDate=Date\n"
        "StudydateRange#1.DurationDays=5\nModalities=CT/ALL\n"},
    {"[SearchPaths]",
        "SearchPath#1.SearchPath=/pictures/\nSearchPath#1.Description=Old\nSearchPath#1.Order=3\n"
        "SearchPath#2.SearchPath=/no name\n"},
    {"[ONLINEARCHIVE_ARCHIVELIST]",
        "OnlineArchive#1.Name=2001\nOnlineArchive#1.Path=/archive/\nOnlineArchive#2.Name=x\n"},
};

// The file of a new installation with these lists, eleven rules more, and lines that nobody here knows.
QByteArray OldFile(const QString& name)
{
    // A path that begins with ":/" is read from the resources built into the program, so no
    // installed file is needed.
    QFile file(":/data/" + name);
    EXPECT_TRUE(file.open(QFile::ReadOnly)) << name.toStdString();
    QByteArray content;
    for (const QByteArray& line : file.readAll().split('\n')) {
        content += line + '\n';
        // Each section gets a note and an unknown key with spaces around its value, which shows
        // whether foreign lines are kept to the letter.
        if (line.startsWith('['))
            content += "; a note\nForeign key= its value \n";
        for (const auto& [section, lines] : kLists)
            if (line == section)
                content += lines;
        // Rules 1 and 3 already come from kLists, so this adds 2 and 4 to 13. With them the
        // numbers reach two digits, where an order by text would put 10 before 2. arg() replaces
        // each %1 of the text.
        if (line == "[AUTOROUTING_RULES]")
            for (int i = 2; i <= 13; ++i)
                if (i != 3)
                    content += QStringLiteral("Rule#%1.Name=%1\nRule#%1.Active=1\nRule#%1.Constraint=\n")
                                   .arg(i)
                                   .toLatin1();
    }
    // split() returns an empty piece behind the last line end, and the loop makes a further line
    // of it. Trimming leaves exactly one line end.
    return content.trimmed() + '\n';
}

// Has the signature of OldFile(), so that a Fixture can be filled by either. The files exist but
// hold nothing.
QByteArray EmptyFile(const QString&)
{
    return {};
}

// One object with files of its own.
struct Fixture
{
    Fixture(const ConfigClass& config, QByteArray (*content)(const QString&))
        : config(config)
    {
        Write({}, content);
    }
    void Write(const QString& folder, QByteArray (*content)(const QString&)) const
    {
        // Classes that live in GlobalData.ini get the same content written twice, which does no
        // harm.
        for (const QString& name : {QStringLiteral("Config/GlobalData.ini"), config.file})
            files.Write(folder + name, content(name));
    }
    // Makes a new object for each call, so its values come from its defaults and the files and not
    // from earlier steps.
    std::unique_ptr<TConfigBase> Loaded() const
    {
        auto object = config.make();
        EXPECT_EQ(object->Load(files.Path(config.file)).toStdString(), "");
        return object;
    }
    void Save(TConfigBase& object) const
    {
        EXPECT_EQ(object.Save(files.Path(config.file)).toStdString(), "");
    }
    // Another file, into which every value is written.
    QByteArray Copy(TConfigBase& object, QByteArray (*content)(const QString&)) const
    {
        // The files have to be there first, because saving refuses a missing one.
        Write("Copy/", content);
        // The object was loaded from another path or not at all, so its unchanged values are
        // written too. The result therefore shows its whole state.
        EXPECT_EQ(object.Save(files.Path("Copy/" + config.file)).toStdString(), "");
        return files.Read("Copy/" + config.file);
    }

    const ConfigClass& config;
    ConfigFiles files;
};

// Makes a map from "section/key" to value, so that two files can be compared without regard to the
// order of their lines. Only the first = divides a line; further ones belong to the value.
std::map<QString, QString> ValuesOf(const TIniFile& file)
{
    std::map<QString, QString> values;
    for (const QString& section : file.Sections())
        for (const QString& line : file.Entries(section))
            values[section + '/' + line.section('=', 0, 0)] = line.section('=', 1);
    return values;
}

// The skin is the one that is there, the active archive must exist, and the shortest time is the default.
const QStringList kStayAsTheyAre = {"SkinName", "ActiveArchive", "StudyRemovetimeout"};

// Returns another value that the same key can still hold, so that a difference after loading
// proves that the key was read.
QString Different(const QString& value)
{
    bool isNumber = false;
    // 0 becomes 1 and 1 becomes 0, which keeps switches valid; 5 becomes 7. Negative numbers
    // become 0.
    if (const int number = value.toInt(&isNumber); isNumber)
        return QString::number(number < 2 ? !number : number + 2);
    if (value.startsWith("Enabled"))
        return QString(value).replace("Enabled", "Disabled");
    // For these values an added x would give something that can't be read as a time or a mouse
    // function. An empty value gets a date, which also serves as plain text.
    static const std::map<QString, QString> others = {{"", "01.02.2031"}, {"02:00:00", "04:05:06"},
        {"03:00:00", "04:05:06"}, {"PAN", "ZOOM"}, {"ZOOM", "PAN"}, {"WINDOWLEVEL", "PAN"}};
    const auto other = others.find(value);
    return other == others.end() ? value + "x" : other->second;
}

}

TEST(EveryConfig, KeepsAllThatStandsInItsFile)
{
    for (const ConfigClass& config : kClasses) {
        SCOPED_TRACE(config.name);
        const Fixture fixture(config, OldFile);
        // Loads the old file and saves into a second file with the same content, so lines can get
        // lost by the reading as well as by the writing.
        const QList<QByteArray> lines = fixture.Copy(*fixture.Loaded(), OldFile).split('\n');
        qsizetype place = 0;
        for (const QByteArray& line : OldFile(config.file).split('\n')) {
            // The search goes on behind the last line found, so the old lines must appear in their
            // old order, and repeated ones as often as before; new lines may stand between them.
            // indexOf() returns -1 for a missing line, which makes place 0.
            place = lines.indexOf(line, place) + 1;
            ASSERT_GT(place, 0) << "lost: " << line.toStdString();
        }
    }
}

TEST(EveryConfig, ReadsEachValueItWritesAndBringsItBackOnCancel)
{
    for (const ConfigClass& config : kClasses) {
        SCOPED_TRACE(config.name);
        const Fixture fixture(config, EmptyFile);
        const auto valuesOf = [&](TConfigBase& object) {
            return ValuesOf(TIniFile(fixture.Copy(object, EmptyFile)));
        };
        // A new object saved into empty files shows which keys the class writes and their default
        // values.
        const std::map<QString, QString> standard = valuesOf(*config.make());
        // The same keys with other values become the file to load. The part before the first slash
        // is the section, the rest the key.
        TIniFile changed;
        for (const auto& [name, value] : standard)
            changed.SetValue(name.section('/', 0, 0), name.section('/', 1), Different(value));
        fixture.files.Write(config.file, changed.Content());

        const auto object = fixture.Loaded();
        const std::map<QString, QString> loaded = valuesOf(*object);
        // A value that still equals its default after loading the changed file wasn't read. Other
        // list contents can lead to keys that the defaults don't have; for those there is nothing
        // to compare.
        for (const auto& [name, value] : loaded)
            if (!kStayAsTheyAre.contains(name.section('/', 1)) && standard.contains(name)) {
                EXPECT_NE(value, standard.at(name)) << name.toStdString() << " isn't read";
            }

        // The defaults are saved during the edit, so the file no longer has the loaded values.
        // Cancelling must bring them back in the object, and the second save must write them over
        // the defaults.
        object->BeginEdit();
        object->SetDefaults();
        fixture.Save(*object);
        object->CancelEdit();
        fixture.Save(*object);
        // Compared through a new object, which knows only what the second save has left in the
        // file.
        EXPECT_EQ(valuesOf(*fixture.Loaded()), loaded);
    }
}
