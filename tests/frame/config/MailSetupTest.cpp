/*
 * Checks how mail accounts are kept in DCMMail.ini. The first test covers the uuencoding alone.
 * The others save with one TViewerMailSetup and load with another, so that values come from the
 * file and not from memory, or read the raw text through Stored. Loading also completes the file,
 * so a Load may write.
 */
#include "frame/config/exchange/MailSecret.h"
#include "frame/config/exchange/ViewerMailSetup.h"
#include "platform/DataFolder.h"
#include "support/ConfigFiles.h"

#include <gtest/gtest.h>

namespace {

// What another program would show of it.
QString Stored(const ConfigFiles& files, const char* section, const char* key)
{
    // Goes past TViewerMailSetup, which would decode the password and put defaults in place of bad
    // values.
    return TIniFile::Load(files.Path("DCMMail.ini")).Value(section, key).value_or("nothing");
}

}

TEST(MailSecret, LinesAreReadAsTheyWereWritten)
{
    // The sizes cover each remainder of a division by three, the group in which uuencoding works.
    for (int size = 0; size < 600; ++size) {
        QByteArray bytes;
        for (int i = 0; i < size; ++i)
            bytes += char(i * 37 + size);
        ASSERT_EQ(UUDecode(UUEncode(bytes)), bytes) << size;
    }
    // The first character is the length plus 32: 3 gives "#". The 24 bits of "Cat" split into 16,
    // 54, 5 and 52, which give 0, V, % and T. A length of zero is written as a backquote, not as a
    // blank.
    EXPECT_EQ(UUEncode("Cat"), "#0V%T");
    EXPECT_EQ(UUEncode(""), "`");
    // In turn: no length, a length out of range, a character too few, a blank among the data, and
    // a length of 10 with data for 3.
    for (const char* line : {"", "b", "#0V%", "#0V T", "*0V%T"})
        EXPECT_THROW(UUDecode(line), Exception) << line;
}

TEST(MailSetup, PasswordsOfAnyLengthComeBackAndAreNowhereInTheClear)
{
    const ConfigFiles files;
    for (int size = 1; size <= 100; ++size) {
        files.Write("DCMMail.ini", "");
        QString password;
        // Every third password is Cyrillic; the others run through the codes 33 to 232.
        for (int i = 0; i < size; ++i)
            password += QChar(size % 3 == 0 ? 0x430 + i % 32 : 33 + (i * 7 + size) % 200);
        TViewerMailSetup setup;
        ASSERT_EQ(setup.Load(files.Path("DCMMail.ini")), "");
        setup.Senders[0].Password = password;
        ASSERT_EQ(setup.Save(files.Path("DCMMail.ini")), "");
        TViewerMailSetup again;
        ASSERT_EQ(again.Load(files.Path("DCMMail.ini")), "");
        ASSERT_EQ(again.Senders[0].Password.Get(), password) << size;
        // Up to three characters could turn up in the encoded text by chance.
        EXPECT_TRUE(size < 4 || !Stored(files, "Sender", "UserPassword").contains(password));
    }
    const QFile::Permissions forOthers = QFile::ReadGroup | QFile::ReadOther;
    for (const QString& file : {files.Path("DCMMail.ini"), DataPath(kMailKeyIni)})
        EXPECT_FALSE(QFile::permissions(file) & forOthers) << file.toStdString();
}

TEST(MailSetup, TheFileGetsWhatItLacksAndKeepsWhatCannotBeRead)
{
    const ConfigFiles files;
    // The port is no number and the password isn't in encoded form. The first is replaced by 25,
    // the second is kept and marked as unreadable.
    files.Write("DCMMail.ini",
        "[Sender2]\nMailServerHost=mail\nMailServerPort=_\nSenderMailAddress=a@b\nUserPassword=old secret\n"
        "[GnuPG]\nPath=c:\\gnupg\\\n");
    const auto load = [&] {
        auto setup = std::make_unique<TViewerMailSetup>();
        EXPECT_EQ(setup->Load(files.Path("DCMMail.ini")), "");
        return setup;
    };
    const auto setup = load();
    EXPECT_EQ(Stored(files, "Receiver3", "MailPort"), "110");
    EXPECT_EQ(Stored(files, "Sender2", "MailServerPort"), "25");
    EXPECT_EQ(Stored(files, "Sender", "MaxMailSizeInMB"), "8");
    // The file doesn't say whether the account is active, so having a server and an address
    // decides.
    EXPECT_TRUE(setup->Senders[1].Active);
    EXPECT_FALSE(setup->Senders[0].Active) << "it has no server";
    EXPECT_TRUE(TMailAccount::IsUnreadable(setup->Senders[1].Password));

    // A complete file must come through another Load unchanged.
    const QByteArray complete = files.Read("DCMMail.ini");
    load();
    EXPECT_EQ(files.Read("DCMMail.ini"), complete);

    setup->MaxMailSizeInMB = 150;
    setup->Senders[1].Host = "";
    // Correct tells what it changed: the size is brought down to 20 and the account without a
    // server is switched off. The unreadable password is written back as it was.
    EXPECT_NE(setup->Correct(), "");
    EXPECT_EQ(setup->Save(files.Path("DCMMail.ini")), "");
    EXPECT_EQ(Stored(files, "Sender", "MaxMailSizeInMB"), "20");
    EXPECT_EQ(Stored(files, "Sender2", "active"), "0");
    EXPECT_EQ(Stored(files, "Sender2", "UserPassword"), "old secret");
    EXPECT_EQ(Stored(files, "Sender", "Xmailer"), "Korvu Diagnostic Workstation 1.4.x");
}

TEST(MailSetup, AnAccountIsInUseOnceItIsSaved)
{
    const ConfigFiles files;
    files.Write("DCMMail.ini", "");
    TViewerMailSetup inForce, edited;
    for (TViewerMailSetup* setup : {&inForce, &edited}) {
        ASSERT_EQ(setup->Load(files.Path("DCMMail.ini")), "");
        ASSERT_FALSE(setup->Senders[0].Active);
    }
    // Without a server the account couldn't be active.
    edited.Senders[0].Host = "mail";
    edited.Senders[0].Address = "a@b";
    // Goes through both directions, since an object that has already loaded the file must notice
    // switching off as well as on.
    for (const bool isInUse : {true, false, true}) {
        edited.Senders[0].Active = isInUse;
        ASSERT_EQ(edited.Save(files.Path("DCMMail.ini")), "");
        ASSERT_EQ(inForce.Load(files.Path("DCMMail.ini")), "");
        EXPECT_EQ(inForce.Senders[0].Active, isInUse);
    }
}
