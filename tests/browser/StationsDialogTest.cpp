#include "browser/stations/ServerListFormDB.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Translation.h"
#include "frame/config/exchange/AutoroutingConfig.h"
#include "frame/config/folders/DatabasePreferences.h"
#include "platform/DataFolder.h"
#include "routing/queue/Compression.h"
#include "support/ScopedService.h"

#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTreeWidget>

#include <gtest/gtest.h>

namespace {

class StationsDialog : public testing::Test
{
protected:
    StationsDialog()
    {
        CreateImageDatabase(m_folder.filePath("Stations.gdb"));
        DBPreferences().DBFile = m_folder.filePath("Stations.gdb");
        m_translation->LoadLanguage(kTemplateFolder + kLanguageFile);
        m_dialog.emplace();
    }
    ~StationsDialog() override
    {
        m_dialog.reset();
        GetConnectionPool().DropIdleConnections();
        DBPreferences().DBFile = QString();
    }

    QPushButton* Button(const QString& text) const
    {
        for (QPushButton* button : m_dialog->findChildren<QPushButton*>())
            if (button->text() == text)
                return button;
        return nullptr;
    }
    // Description, title and host, the first fields of the dialog that stand for themselves.
    void Type(const QString& description, const QString& aeTitle, const QString& host) const
    {
        QList<QLineEdit*> fields;
        for (QLineEdit* field : m_dialog->findChildren<QLineEdit*>())
            if (!qobject_cast<QComboBox*>(field->parent()) && field->objectName() != "qt_spinbox_lineedit")
                fields << field;
        fields[0]->setText(description);
        fields[1]->setText(aeTitle);
        fields[2]->setText(host);
    }
    int LineCount() const { return m_dialog->findChild<QTreeWidget*>()->topLevelItemCount(); }

    QTemporaryDir m_folder;
    std::shared_ptr<TTranslation> m_translation = std::make_shared<TTranslation>();
    ScopedService<ITranslation> m_texts{m_translation};
    std::optional<TServerListFormDB> m_dialog;
};

}

TEST_F(StationsDialog, AddsChangesAndDeletesAtOnce)
{
    Button("New")->click();
    EXPECT_FALSE(Button("Save")->isEnabled());
    Type(" Archive ", "PACS", "192.168.001.010");
    Button("Save")->click();
    ASSERT_TRUE(FindStation("archive"));
    EXPECT_EQ(FindStation("archive")->hostname, "192.168.1.10");
    EXPECT_EQ(FindStation("archive")->groupID, "Servers");

    Button("Edit")->click();
    Type("Long-term archive", "PACS", "192.168.1.10");
    Button("Save")->click();
    EXPECT_EQ(GetStationList("ALL"), QStringList("Long-term archive"));

    const TMessageAnswers answers{Answer::No, Answer::Yes};
    Button("Delete")->click();
    EXPECT_EQ(LineCount(), 1);
    Button("Delete")->click();
    EXPECT_EQ(LineCount(), 0);
    EXPECT_TRUE(LoadStations().empty());
    EXPECT_FALSE(Button("Edit")->isEnabled());
}

TEST_F(StationsDialog, TellsOfRulesThatKnowItUnderItsFormerName)
{
    AutoroutingConfig().Rules = std::vector<RoutingRuleTexts>{
        {"CTs", true, "(Tag00080060 = 'CT')", {{"TARDicomSendAction", "DICOMAddress=//archive"}}},
        {"Off", false, "(Tag00080060 = 'MR')", {{"TARDicomSendAction", "DICOMAddress=//archive"}}}};
    TServerEntryDB station{.description = "Archive", .aeTitle = "PACS", .hostname = "10.0.0.1"};
    SaveStation(station);
    m_dialog.emplace();
    const TMessageAnswers answers{Answer::Yes};
    for (const char* name : {"ARCHIVE", "Long-term archive"}) {
        Button("Edit")->click();
        Type(name, "PACS", "10.0.0.1");
        Button("Save")->click();
    }
    ASSERT_EQ(answers.Texts().size(), 1);
    EXPECT_TRUE(answers.Texts().first().contains("CTs") && !answers.Texts().first().contains("Off"));
}

TEST_F(StationsDialog, OffersEveryCompression)
{
    TServerEntryDB station{.description = "Archive", .aeTitle = "PACS", .hostname = "10.0.0.1"};
    for (int choice = 0; choice < int(kCompressionChoices.size()); ++choice) {
        const TServerEntryDB before = station;
        station.compression = choice;
        SaveStation(station, before);
        m_dialog.emplace();
        Button("Edit")->click();
        Button("Save")->click();
        EXPECT_EQ(FindStation("Archive"), station) << choice;
    }
}

TEST_F(StationsDialog, KeepsTheTypingWhenAnotherWorkstationWasFaster)
{
    TServerEntryDB station{.description = "Archive", .aeTitle = "PACS", .hostname = "10.0.0.1"};
    SaveStation(station);
    m_dialog.emplace();
    Button("Edit")->click();
    Type("Archive 2", "PACS2", "10.0.0.2");

    // Meanwhile another one takes the name, then changes the station, then deletes it.
    TServerEntryDB rival{.description = "archive 2", .aeTitle = "RIVAL", .hostname = "10.0.0.3"};
    SaveStation(rival);
    Button("Save")->click();
    EXPECT_EQ(FindStation("Archive 2"), rival);
    EXPECT_FALSE(Button("Save")->isEnabled());
    DeleteStation(rival);
    const TServerEntryDB before = station;
    station.port = 11112;
    SaveStation(station, before);
    Type("Archive 3", "PACS3", "10.0.0.2");
    const TMessageAnswers answers;
    Button("Save")->click();
    EXPECT_TRUE(answers.Texts().value(0).contains("changed this station"));
    EXPECT_EQ(LoadStations(), std::vector{station});
    Button("Save")->click();
    EXPECT_EQ(GetStationList("ALL"), QStringList("Archive 3"));

    Button("Edit")->click();
    Type("Archive 3", "PACS3", "10.0.0.2");
    DeleteStation(station);
    Button("Save")->click();
    EXPECT_TRUE(answers.Texts().value(1).contains("deleted this station"));
    EXPECT_EQ(LineCount(), 0);

    Button("Save")->click();
    ASSERT_TRUE(FindStation("Archive 3"));
    EXPECT_EQ(FindStation("Archive 3")->aeTitle, "PACS3");
}
