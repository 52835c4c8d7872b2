/*
 * Checks the table of numbered texts that is loaded from a language file, and the program's own
 * language file. The first tests write small files into a temporary folder and look texts up by
 * number or as "#number"; one of them follows a text through the registered service and a Qt
 * translator to the buttons of a dialog. The last two compare resources/LANGUAGE.DAT with the
 * numbers in the headers below src and with its own raw lines.
 */
#include "foundation/texts/Translation.h"
#include "foundation/texts/ButtonTexts.h"
#include "platform/DataFolder.h"
#include "support/ScopedService.h"
#include "support/TestFiles.h"

#include <QCoreApplication>
#include <QDialogButtonBox>
#include <QDirIterator>
#include <QFile>
#include <QPushButton>
#include <QRegularExpression>

#include <gtest/gtest.h>

#include <map>
#include <set>

namespace {

QString WriteLanguageFile(const QTemporaryDir& folder, const QByteArray& lines)
{
    // Opened without text mode, so that line ends and the Latin-1 byte D6 reach the loader as they
    // are given. The file is closed, and with that flushed, when the function returns.
    QFile file(folder.filePath("Language.dat"));
    file.open(QFile::WriteOnly);
    file.write(lines);
    return file.fileName();
}

// Text numbers that no installed file has.
constexpr int kOpen = 990001;
constexpr int kClose = 990002;

}

TEST(Translation, ReadsTheLinesThatHoldATextAndANumber)
{
    const QTemporaryDir folder;
    TTranslation texts;
    EXPECT_FALSE(texts.LoadLanguage(folder.filePath("Language.dat")));
    // The literal is split after \xD6 because the letters "ff" would be read as further hex
    // digits. The second line for 990001 must not replace the first, and $F1B34 is 990004 in hex.
    const QString path = WriteLanguageFile(folder,
        "\r\n  990001   \xD6"
        "ffnen  \r\n990001 second\r\n990002\r\n990003 \r\n0 zero\r\nword text\r\n$F1B34 hex\r\n990005 "
            + QByteArray(300, 'x') + "\r\n");
    ASSERT_TRUE(texts.LoadLanguage(path));

    // Only a text that starts with # after outer spaces is looked up, and letters behind the
    // digits are ignored. A number without a text gives "#" and the number; "#word" counts as 0,
    // for which the line "0 zero" supplies nothing. Of the 300 letters of 990005, 255 remain.
    const std::pair<QString, QString> cases[] = {
        {"#990001", QStringLiteral("\u00D6ffnen")},
        {" #990001 ", QStringLiteral("\u00D6ffnen")},
        {"#990001x", QStringLiteral("\u00D6ffnen")},
        {"#990002", "#990002"},
        {"#990003", "#990003"},
        {"#990004", "hex"},
        {"#990005", QString(255, 'x')},
        {"#word", "#0"},
        {"No #990001", "No #990001"},
    };
    for (const auto& [text, translated] : cases)
        EXPECT_EQ(texts.TranslateText(text), translated);

    ASSERT_TRUE(QFile::copy(path, folder.filePath("Other.dat")));
    // The copy has the same lines as the file that could be loaded, so they aren't the reason for
    // the refusal. The second try shows that a refused load doesn't open the way for the next one.
    EXPECT_FALSE(texts.LoadLanguage(folder.filePath("Other.dat")));
    EXPECT_FALSE(texts.LoadLanguage(folder.filePath("Other.dat")));
    EXPECT_EQ(texts.Translate(990004), "hex") << "the old texts stay";
}

// The data folder keeps its file when the program is updated.
TEST(Translation, TextsOfAFormerVersionGiveWay)
{
    const QTemporaryDir folder;
    TTranslation texts;
    ASSERT_TRUE(texts.LoadLanguage(
        WriteLanguageFile(folder, "1257 Remove the side marker\r\n13658 Erst die Liste leeren\r\n")));
    // The file's wording for 1257 gives way to the present one, although the same load keeps the
    // file's text for 13658.
    EXPECT_EQ(texts.Translate(1257), "Mark the left side");
    EXPECT_EQ(texts.Translate(13658), "Erst die Liste leeren") << "somebody has written that";
}

TEST(Translation, IsThatOfTheButtonsOfQuestions)
{
    const QTemporaryDir folder;
    const auto texts = std::make_shared<TTranslation>();
    ASSERT_TRUE(texts->LoadLanguage(WriteLanguageFile(folder, "2 Abbrechen\r\n14011 Ja\r\n")));
    // The service and the translator have to be in place before the box is built, since its
    // buttons get their texts then. QTranslator's destructor takes it out of the application
    // again.
    const ScopedService<ITranslation> service(texts);
    TButtonTexts buttons;
    QCoreApplication::installTranslator(&buttons);
    const QDialogButtonBox box(QDialogButtonBox::Yes | QDialogButtonBox::Cancel);
    EXPECT_EQ(box.button(QDialogButtonBox::Yes)->text(), "&Ja");
    EXPECT_EQ(box.button(QDialogButtonBox::Cancel)->text(), "Abbrechen");
}

// A number without a text would be read by the user.
TEST(Translation, HasATextForEveryNamedNumber)
{
    TTranslation texts;
    ASSERT_TRUE(texts.LoadLanguage(SourceFile("resources/LANGUAGE.DAT")));
    // Finds enumerators indented by four spaces and "inline constexpr Number" constants. One of
    // the two name groups stays empty, so joining both gives the name.
    const QRegularExpression row("^(?:    (\\w+) = |inline constexpr Number (\\w+)\\{)([1-9]\\d*)",
        QRegularExpression::MultilineOption);

    std::map<int, std::string> names;
    std::set<QString> files;
    QDirIterator headers(
        SourceFile("src"), {"TextNumbers.h", "*Texts.h"}, QDir::Files, QDirIterator::Subdirectories);
    while (headers.hasNext()) {
        QFile header(headers.next());
        ASSERT_TRUE(header.open(QFile::ReadOnly));
        for (const auto& match : row.globalMatch(QString::fromUtf8(header.readAll()))) {
            const int number = match.captured(3).toInt();
            const std::string name = (match.captured(1) + match.captured(2)).toStdString();
            // A number without a text is translated to "#" and the number.
            EXPECT_FALSE(texts.Translate(number).startsWith('#')) << name;
            // emplace() leaves an existing entry alone, so known is the name that had the number
            // first.
            const auto [known, isNew] = names.emplace(number, name);
            EXPECT_TRUE(isNew) << name << " and " << known->second << " have one number";
            files.insert(header.fileName());
        }
    }
    // This also fails if the pattern or the folder no longer fits and the loop above has found
    // nothing to check.
    EXPECT_GT(files.size(), 1u) << "the rooms have texts of their own";
}

// Of two texts with one number, users would read the wrong one somewhere.
TEST(Translation, HasEachNumberOnceWithItsWholeText)
{
    TTranslation texts;
    ASSERT_TRUE(texts.LoadLanguage(SourceFile("resources/LANGUAGE.DAT")));
    QFile file(SourceFile("resources/LANGUAGE.DAT"));
    ASSERT_TRUE(file.open(QFile::ReadOnly));
    std::set<QByteArray> numbers;
    for (const QByteArray& line : file.readAll().split('\n')) {
        const QByteArray number = line.left(line.indexOf(' '));
        bool isNumber = false;
        const int value = number.toInt(&isNumber);
        EXPECT_TRUE(!isNumber || numbers.insert(number).second) << number.toStdString();
        // Long texts are cut at their end when loaded, so comparing the last nine characters with
        // the end of the raw line is enough to notice it.
        EXPECT_TRUE(!isNumber || line.trimmed().endsWith(texts.Translate(value).right(9).toLatin1()))
            << number.toStdString() << " is too long, and cut off";
    }
    EXPECT_FALSE(numbers.empty());
}
