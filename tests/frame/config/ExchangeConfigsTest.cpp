/*
 * Writes small ini files, lets the configuration classes load them, and compares the values they
 * hand out with the text that went in. Load and Save answer with an empty string when they
 * succeed, so each call is checked against "". Where Save or the completion of a file matters, the
 * sections are read back from the disk instead of asking the object again. Services and files
 * outside the folder of ConfigFiles are put in place by the test that needs them and taken away
 * again in it.
 */
#include "foundation/services/PluginServices.h"
#include "frame/config/exchange/AutoroutingConfig.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "frame/config/exchange/WorklistSCPConfig.h"
#include "frame/config/folders/DatabasePreferences.h"
#include "interfaces/RoutingRuleParser.h"
#include "support/ConfigFiles.h"

#include <gtest/gtest.h>

namespace {

// Takes no text with a "?".
struct Parser : IRoutingRuleParser
{
    QString GetServiceName() const override { return "Parser"; }
    // A rule with another type, such as TFax below, is reported as having no action class.
    bool HasActionType(const QString& type) const override { return type == "TSend"; }
    void CheckConstraint(const QString& text) const override
    {
        // GetProblems puts this text behind "Failed to Parse: ", so "(?" ends up as "Failed to
        // Parse: bad (?".
        if (text.contains('?'))
            throw Exception("bad " + text);
    }
    void CheckAction(const QString&, const QString& data) const override { CheckConstraint(data); }
};

}

// An empty ImportPath falls back to GDT/Import in the data folder, and a relative path such as
// Exchange\Out is taken from there too, with its backslash read as a separator. Load creates both
// folders. It also writes what the file lacks: the section AETITLE2GDTID gets a sample entry, and
// the default path is stored in its relative form.
TEST(IntegrationConfig, ProvidesItsFolders)
{
    const ConfigFiles files;
    files.Write("Integration.ini",
        "[INTEGRATION_GENERAL]\nImportPath=\nExportPath=Exchange\\Out\n[GDTID2AETITLE]\nA=B/CT\n");
    TIntegrationConfig config;
    EXPECT_EQ(config.Load(files.Path("Integration.ini")), "");
    EXPECT_EQ(config.ImportPath.Get(), DataPath("GDT/Import"));
    EXPECT_TRUE(QDir(config.ImportPath).exists());
    EXPECT_TRUE(QDir(DataPath("Exchange/Out")).exists());
    EXPECT_EQ(config.StationToAETitle.Get(), QStringList("A=B/CT"));
    EXPECT_EQ(files.Section("Integration.ini", "AETITLE2GDTID"), QStringList("STATIONAE=STATIONID"));
    EXPECT_TRUE(files.Section("Integration.ini", "INTEGRATION_GENERAL").contains("ImportPath=GDT/Import"));

    // Assigned values are brought into shape as well: a slash at the end is cut off, and a text of
    // nothing but blanks becomes "-".
    config.ImportPath = "/in/";
    EXPECT_EQ(config.ImportPath.Get(), "/in");
    config.Unknownvalue = "  ";
    EXPECT_EQ(config.Unknownvalue.Get(), "-");

    files.Write("Integration.ini", "[INTEGRATION_GENERAL]\nImportPath=C:\\Import\n");
    EXPECT_EQ(config.Load(files.Path("Integration.ini")), "");
    EXPECT_EQ(config.ImportPath.Get(), "C:\\Import") << "the drive of another system is left alone";
    EXPECT_FALSE(QDir("C:\\Import").exists());
}

TEST(GDTConfig, FormatsDatesAndTimes)
{
    // Single digits everywhere, so that a missing leading zero shows: 5 March 2009, 7:08:09 gives
    // 05032009 and 070809.
    const QDateTime moment(QDate(2009, 3, 5), QTime(7, 8, 9));
    EXPECT_EQ(TGDTConfig::FormatGDTDate(moment), "05032009");
    EXPECT_EQ(TGDTConfig::FormatGDTTime(moment), "070809");
    // Midnight counts as no time, so it gives an empty text and not 000000.
    EXPECT_EQ(TGDTConfig::FormatGDTTime(QDateTime(moment.date(), QTime(0, 0))), "");
    EXPECT_EQ(TGDTConfig::FormatGDTDate({}) + TGDTConfig::FormatGDTTime({}), "");
}

TEST(AutoroutingConfig, NamesTheRulesThatCantBeUsed)
{
    const ConfigFiles files;
    // The numbers have gaps on purpose: rules 1 and 5, actions 2, 1 and 12. Loading closes them,
    // so Rule#5 becomes rules[1]. Rule#1 has neither name nor state and gets "Unknown Rulename"
    // and active.
    files.Write("AutoRouting.ini",
        "[AUTOROUTING_RULES]\nRule#1.Constraint=(a)\nRule#1.Action#2.ActionType=TSend\nRule#1.Action#2.Data="
        "x\n"
        "Rule#5.Constraint=(?\nRule#5.Action#1.ActionType=TFax\nRule#5.Action#12.ActionType=TSend\n"
        "Rule#5.Action#12.Data=?\n");
    TAutoroutingConfig config;
    EXPECT_EQ(config.Load(files.Path("AutoRouting.ini")), "");
    const std::vector<RoutingRuleTexts> rules = config.Rules;
    ASSERT_EQ(rules.size(), 2u);
    EXPECT_EQ(rules[0], (RoutingRuleTexts{"Unknown Rulename", true, "(a)", {{"TSend", "x"}}}));

    const auto parser = std::make_shared<Parser>();
    // GetProblems needs a registered parser. It is taken out again below, or later tests would
    // work with this one.
    TPluginServices::Instance().Register<IRoutingRuleParser>(parser);
    EXPECT_EQ(rules[0].GetProblems(), QStringList());
    // The constraint comes first, then the actions by number. The action TFax has no data and is
    // named for its type alone.
    EXPECT_EQ(rules[1].GetProblems(),
        QStringList({"Failed to Parse: bad (?", "ActionClass not found: TFax", "Failed to Parse: bad ?"}));
    TPluginServices::Instance().Unregister<IRoutingRuleParser>(parser);

    // Saving numbers everything anew: Rule#5 is written as Rule#2 and its Action#12 as Action#2.
    // The old lines must go, or the next Load would find the rule twice. Texts that can't be
    // parsed are still written as they were.
    config.Rules.Edit([](auto& changed) { changed[0].active = false; });
    EXPECT_EQ(config.Save(files.Path("AutoRouting.ini")), "");
    const QStringList lines = files.Section("AutoRouting.ini", "AUTOROUTING_RULES");
    EXPECT_TRUE(lines.contains("Rule#2.Constraint=(?") && lines.contains("Rule#2.Action#2.Data=?"));
    EXPECT_FALSE(lines.join('\n').contains("Rule#5"));
}

TEST(DicomserviceConfig, KeepsItsPasswordToItself)
{
    // In the permissions of Qt the low eight bits are those of group and others, so 0 means that
    // the owner alone has access.
    const auto access = [](const QString& path) { return int(QFile::permissions(path) & 0xFF); };
    const ConfigFiles files;
    files.Write("DicomService.ini", "[DICOM]\nCyclopusWorkingDir=/cad\nCyclopusAETitles=A,B,\"C D\"\n");
    // Others must have access at first, or the 0 after Save would prove nothing.
    EXPECT_NE(access(files.Path("DicomService.ini")), 0);
    TDicomserviceConfig config;
    config.Password = "secret";
    // This object hasn't loaded the file, yet the Cyclopus lines survive its Save, as the Load
    // below shows.
    EXPECT_EQ(config.Save(files.Path("DicomService.ini")), "");
    EXPECT_EQ(access(files.Path("DicomService.ini")), 0);

    EXPECT_EQ(config.Load(files.Path("DicomService.ini")), "");
    EXPECT_EQ(config.Password.Get(), "secret");
    // Unlike the import path above, this folder gets a slash at its end. In the list, quotes hold
    // "C D" together and aren't part of the entry.
    EXPECT_EQ(config.CyclopusWorkingDir.Get(), "/cad/");
    EXPECT_EQ(config.CyclopusAETitles.Get(), QStringList({"A", "B", "C D"}));
}

TEST(DicomserviceConfig, KeepsListsOfWhatIsAccepted)
{
    const ConfigFiles files;
    const auto load = [&](TDicomserviceConfig& config, const QByteArray& lines) {
        files.Write("DicomService.ini", "[TRANSFERSYNTAXES]\n" + lines);
        EXPECT_EQ(config.Load(files.Path("DicomService.ini")), "");
    };
    // Gives an empty optional for a missing UID, so that a comparison fails instead of reading
    // past the end of the list.
    const auto find = [](const AcceptedUIDs& list, const QString& uid) {
        const auto found = std::ranges::find(list, uid, &AcceptedUID::uid);
        return found == list.end() ? std::optional<AcceptedUID>() : *found;
    };
    TDicomserviceConfig config;
    load(config, "");
    // An empty section stands for the standard list. The copy is kept because the next load
    // changes the one in config.
    const AcceptedUIDs standard = config.TransferSyntaxes;
    EXPECT_EQ(standard.size(), 6u);

    // Lines of the file are laid over the standard list. A known UID keeps its known name whatever
    // the file says, so "my, name" becomes "RLE Lossless", while 1.2.3 has its own name with the
    // blanks trimmed. The comma within the quotes doesn't split the line.
    load(config,
        "1.2.840.10008.1.2=Disabled, \"\"\n1.2.840.10008.1.2.5=Enabled, \"my, name\",10\n"
        "1.2.3=Enabled, \"own, \",\n1.2.4=Disabled, \"x\"\n1.2.5=enabled\n");
    const AcceptedUIDs list = config.TransferSyntaxes;
    EXPECT_EQ(find(list, "1.2.840.10008.1.2"),
        (AcceptedUID{"1.2.840.10008.1.2", false, "Implicit VR Little Endian"}));
    EXPECT_EQ(
        find(list, "1.2.840.10008.1.2.5"), (AcceptedUID{"1.2.840.10008.1.2.5", true, "RLE Lossless", 10}));
    EXPECT_EQ(find(list, "1.2.3"), (AcceptedUID{"1.2.3", true, "own,"}));
    EXPECT_EQ(list.size(), standard.size() + 2);

    // Both are switched off, with different results: the known UID stays as a Disabled line, the
    // unknown 1.2.3 loses its line. That leaves seven of the eight entries.
    config.TransferSyntaxes.Edit([](AcceptedUIDs& changed) {
        SetAcceptedUID(changed, KnownTransferSyntaxes(), {"1.2.3", false});
        SetAcceptedUID(changed, KnownTransferSyntaxes(), {"1.2.840.10008.1.2.1", false});
    });
    EXPECT_EQ(config.Save(files.Path("DicomService.ini")), "");
    const QStringList lines = files.Section("DicomService.ini", "TRANSFERSYNTAXES");
    EXPECT_TRUE(lines.contains("1.2.840.10008.1.2.5=Enabled, \"RLE Lossless\",10"));
    EXPECT_TRUE(lines.contains("1.2.840.10008.1.2.1=Disabled, \"Explicit VR Little Endian\""));
    EXPECT_EQ(lines.size(), 7);

    // Both objects have read the same file before either adds a UID. The second Save must
    // therefore take in 1.2.6 from the file, or it would overwrite it with an outdated list.
    TDicomserviceConfig other;
    EXPECT_EQ(other.Load(files.Path("DicomService.ini")), "");
    for (const auto& [program, uid] : {std::pair(&config, "1.2.6"), {&other, "1.2.7"}}) {
        program->TransferSyntaxes.Edit([uid = uid](AcceptedUIDs& changed) {
            SetAcceptedUID(changed, KnownTransferSyntaxes(), {uid, true, "new"});
        });
        EXPECT_EQ(program->Save(files.Path("DicomService.ini")), "");
    }
    EXPECT_TRUE(find(other.TransferSyntaxes, "1.2.6")) << "which another program accepts by now";
}

TEST(DBPreferences, TakeThePasswordOfTheInstallation)
{
    QFile file(DataPath("Config/Database.password"));
    ASSERT_TRUE(QDir().mkpath(DataPath("Config")) && file.open(QFile::WriteOnly));
    file.write("from file\n");
    file.close();
    file.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ReadOther);
    // The password file is read on construction, so each change of permissions needs a new object.
    EXPECT_EQ(TDBPreferences().Password.Get(), "") << "others can read it";
    file.setPermissions(QFile::ReadOwner | QFile::WriteOwner);
    TDBPreferences preferences;
    EXPECT_EQ(preferences.Password.Get(), "from file");
    file.remove();

    const ConfigFiles files;
    // The user name is trimmed and 5000 results are cut to the limit of 1000.
    files.Write("GlobalData.ini", "[DBPreferences]\nUsername= me \nMaxDBQueryResults=5000\n");
    EXPECT_EQ(preferences.Load(files.Path("GlobalData.ini")), "");
    EXPECT_EQ(preferences.Username.Get(), "me");
    EXPECT_EQ(preferences.MaxDBQueryResults, 1000);
    EXPECT_EQ(preferences.Save(files.Path("GlobalData.ini")), "");
    // A password taken from the password file stays out of the ini file.
    EXPECT_FALSE(files.Read("GlobalData.ini").contains("from file"));
    files.Write("GlobalData.ini", "[DBPreferences]\nPassword= old \n");
    EXPECT_EQ(preferences.Load(files.Path("GlobalData.ini")), "");
    // A password in the ini file replaces the earlier one and keeps its blanks, unlike the user
    // name.
    EXPECT_EQ(preferences.Password.Get(), " old ");
}
