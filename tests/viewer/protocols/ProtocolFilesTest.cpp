/*
 * Saves hanging protocols as ini files in a temporary folder and compares the files, or what a
 * second manager reads from them, with what was expected. A manager reads the folder when it is
 * created, so a new one stands for a restart, and two at once stand for two users of the same
 * folder. SaveProtocol takes an edited copy and returns the protocol as it is now kept, which may
 * hold values from the file besides those of the copy. The last test leaves the files aside and
 * drives the layout editor.
 */
#include "viewer/protocols/HangingProtocolManagerV3.h"

#include "viewer/grid/SeriesGrid.h"
#include "viewer/protocols/HangingProtocolLayoutEditor.h"

#include <QApplication>
#include <QFile>
#include <QLineEdit>
#include <QTemporaryDir>
#include <QTimer>

#include <gtest/gtest.h>

namespace {

// As a user has written it by hand.
const QByteArray kFile =
    "; chest at night\r\n"
    "[HangingProtocol]\r\nname=Chest\r\nModality = CT\r\nInstitution=North\r\n\r\n"
    "[Morning]\r\nName=One\r\nDescription=for the meeting\r\nRows=1\r\nColumns=2\r\n"
    "RequirePrimaryDisplaySet=1\r\nDisplaySet#1.StudyRelation=PRIMARY\r\n"
    "DisplaySet#1.SeriesDescription=Lung\r\nDisplaySet#2.SeriesDescription=no study\r\n\r\n"
    "[Layout#1]\r\nName=Too large\r\nRows=9\r\nColumns=1\r\n\r\n"
    "[Layout#2]\r\nName=Two\r\nRows=2\r\nColumns=1\r\n"
    "DisplaySet#1.StudyRelation=Prior1\r\nDisplaySet#1.SeriesNumber=4\r\n";

class ProtocolFiles : public testing::Test
{
protected:
    // Gives nothing for a file that can't be opened, so a missing file looks like an empty one.
    QByteArray Read(const QString& name) const
    {
        QFile file(m_folder.filePath(name));
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    }
    void Write(const QString& name, const QByteArray& content) const
    {
        // Opened without the text flag, so Qt doesn't translate line ends and the bytes can be
        // compared with kFile.
        QFile file(m_folder.filePath(name));
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write(content);
    }

    const QTemporaryDir m_folder;
};

}

TEST_F(ProtocolFiles, ChangeOnlyWhereTheProtocolDoes)
{
    Write("chest.ini", kFile);
    THangingProtocolManagerV3 manager(m_folder.path());
    ASSERT_EQ(manager.GetProtocols().size(), 1u);
    THangingProtocol protocol = manager.GetProtocols().front();
    // Two of the three layout sections are read: [Morning], whatever its name, and [Layout#2].
    // [Layout#1] asks for nine rows and is passed over.
    ASSERT_EQ(protocol.layouts.size(), 2u);
    EXPECT_TRUE(protocol.layouts[0].displaySets[1].IsEmpty()) << "it says no study";
    manager.SaveProtocol(protocol);
    EXPECT_EQ(Read("chest.ini"), kFile);

    protocol.layouts[0].displaySets[0].seriesDescription = "Lung 1mm";
    protocol.layouts[1].name = "Prior";
    manager.SaveProtocol(protocol);
    QByteArray expected = kFile;
    // The \r in the pattern ties it to the value that ends there. Two values differ; the comment,
    // the spaces around = and the spelling of the keys have to stay.
    expected.replace("=Lung\r", "=Lung 1mm\r").replace("Name=Two", "Name=Prior");
    EXPECT_EQ(Read("chest.ini"), expected);

    protocol.layouts.erase(protocol.layouts.begin());
    protocol.layouts.push_back({.section = {}, .name = "New"});
    // Layout#1 is still in the file though it isn't among the layouts, and Layout#2 is in use, so
    // the new section gets 3.
    EXPECT_EQ(manager.SaveProtocol(protocol).layouts.back().section, "Layout#3");
    const THangingProtocolManagerV3 restarted(m_folder.path());
    QStringList names;
    for (const THangingProtocolLayout& layout : restarted.GetProtocols().front().layouts)
        names << layout.name;
    EXPECT_EQ(names.join(' '), "Prior New");

    protocol = restarted.GetProtocols().front();
    protocol.layouts.insert(protocol.layouts.begin(), {.section = {}, .name = "Kept"});
    EXPECT_EQ(manager.SaveProtocol(protocol).layouts.front().name, "Kept");
    EXPECT_EQ(manager.Find("chest.ini")->layouts.size(), 3u);
    EXPECT_TRUE(Read("chest.ini").contains("Name=Too large")) << "it isn't understood, but somebody's";
}

TEST_F(ProtocolFiles, KeepWhatOthersWriteMeanwhile)
{
    Write("chest.ini", kFile);
    THangingProtocolManagerV3 manager(m_folder.path());
    // Both managers have read the same file before either writes, so the second one to save works
    // from an outdated state.
    THangingProtocolManagerV3 other(m_folder.path());
    THangingProtocol theirs = other.GetProtocols().front();
    theirs.modality = "MR";
    theirs.layouts.front().name = "Theirs";
    theirs.layouts.push_back({.section = {}, .name = "New"});
    other.SaveProtocol(theirs);

    THangingProtocol ours = manager.GetProtocols().front();
    ours.name = "Lung";
    ours.layouts.back().name = "Ours";
    const THangingProtocol& saved = manager.SaveProtocol(ours);
    // Merged value by value: the name was changed here, the modality by the others. Among the
    // layouts the first is theirs, the second ours, and the one they added stays.
    EXPECT_EQ(saved.name + saved.modality, "LungMR");
    QStringList names;
    for (const THangingProtocolLayout& layout : saved.layouts)
        names << layout.name;
    EXPECT_EQ(names.join(' '), "Theirs Ours New");

    ASSERT_TRUE(QFile::remove(m_folder.filePath("chest.ini")));
    EXPECT_EQ(manager.SaveProtocol(saved).layouts.size(), 3u) << "all is written again";
}

TEST_F(ProtocolFiles, AreNamedAfterTheirProtocolsAndOutliveThem)
{
    THangingProtocolManagerV3 manager(m_folder.path());
    const auto add = [&](const char* name) {
        THangingProtocol protocol;
        protocol.name = name;
        return manager.SaveProtocol(protocol).fileName;
    };
    EXPECT_EQ(add("CT/GK"), "CT_GK.ini");
    EXPECT_EQ(add("CT/GK"), "CT_GK(1).ini");
    EXPECT_EQ(add("A*?"), "A~$.ini");
    EXPECT_EQ(manager.GetProtocols().front().name, "A*?") << "as after a restart";

    // Stands where the deleted protocol is to go. The deletion must replace it, so that the file
    // holds the protocol deleted last.
    Write("CT_GK.ini.deleted", "an older one");
    manager.DeleteProtocol("CT_GK.ini");
    EXPECT_EQ(manager.Find("CT_GK.ini"), nullptr);
    EXPECT_EQ(THangingProtocolManagerV3(m_folder.path()).GetProtocols().size(), 2u);
    EXPECT_TRUE(Read("CT_GK.ini.deleted").contains("Name=CT/GK"));
}

TEST_F(ProtocolFiles, HoldWhateverAWindowShows)
{
    TSeriesGrid grid(nullptr, nullptr);
    grid.SetLayout(20, 9);
    THangingProtocolLayout layout;
    // Takes the size that the grid really has, not the 20 and 9 asked for. The last display set is
    // filled because its number is the highest one to be written and read.
    layout.SetGrid(grid.GetLayout().GetRows(), grid.GetLayout().GetColumns());
    layout.displaySets.back() = {
        .studyRelation = TStudyRelationType::Prior1, .seriesDescription = "Screening", .mammoView = 3};
    THangingProtocolManagerV3 manager(m_folder.path());
    THangingProtocol protocol;
    protocol.name = "Large";
    protocol.layouts = {layout};
    EXPECT_EQ(manager.SaveProtocol(protocol).layouts.size(), 1u);
    const THangingProtocolManagerV3 restarted(m_folder.path());
    EXPECT_EQ(restarted.GetProtocols().front().layouts.front().displaySets, layout.displaySets);
}

TEST_F(ProtocolFiles, AreChangedOnlyByWhoClosesTheEditorWithItsButton)
{
    for (const bool isAccepted : {false, true}) {
        THangingProtocolLayout layout{.section = {}, .name = "Old"};
        const TDisplaySet view{
            .studyRelation = TStudyRelationType::Primary, .seriesDescription = "Screening", .mammoView = 3};
        layout.displaySets = {view};
        // Edit blocks until the editor is closed, so the timer is set beforehand and fires in the
        // editor's own event loop, where it is the active modal widget.
        QTimer::singleShot(0, [&] {
            auto* const editor = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(editor);
            editor->findChild<QLineEdit*>()->setText("New");
            editor->done(isAccepted ? QDialog::Accepted : QDialog::Rejected); // as Escape does
        });
        EXPECT_EQ(THangingProtocolLayoutEditor({}, nullptr).Edit(layout), isAccepted);
        EXPECT_EQ(layout.name, isAccepted ? "New" : "Old");
        EXPECT_EQ(layout.displaySets.front(), view);
    }
}
