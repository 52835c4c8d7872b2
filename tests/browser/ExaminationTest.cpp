/*
 * Checks how a report template in OpenDocument XML is filled, how grades and diagnoses are read
 * from text, and which report files of a disc are offered for a study. Filled documents are
 * flattened to one string with marks for paragraphs, tabs and new pages, so that layout and text
 * are compared at once. Report definitions are tried first as bare lines, including their error
 * messages, then as a file among real reports.
 */
#include "browser/examination/ReportTemplate.h"
#include "browser/query/StudyReports.h"
#include "platform/DataFolder.h"
#include "platform/Exception.h"
#include "support/TestFiles.h"

#include <QDir>
#include <QTemporaryDir>
#include <QXmlStreamReader>

#include <gtest/gtest.h>

namespace {

// What a reader of the document sees: "|" ends a paragraph.
QString TextOf(const QByteArray& document)
{
    // name() comes without the prefix, so text:p is just "p". Malformed XML ends the loop and then
    // fails the test through hasError().
    QXmlStreamReader reader(document);
    QString text;
    while (!reader.atEnd()) {
        reader.readNext();
        const auto name = reader.name();
        if (reader.isCharacters())
            text += reader.text();
        else if (reader.isEndElement() && name == QLatin1String("p"))
            text += u'|';
        else if (reader.isStartElement() && name == QLatin1String("tab"))
            text += u'\t';
        else if (reader.isStartElement() && name == QLatin1String("p")
            && reader.attributes().value(QStringLiteral("urn:text"), QStringLiteral("style-name"))
                == QLatin1String("AkuNewPage"))
            text += QStringLiteral("<page>");
    }
    EXPECT_FALSE(reader.hasError()) << reader.errorString().toStdString();
    return text;
}

// The title's bookmark is in the master styles, which precede the body, so its paragraph comes
// first in TextOf.
QByteArray Template(const QByteArray& body)
{
    return "<?xml version=\"1.0\"?><office:document xmlns:office=\"urn:office\" xmlns:text=\"urn:text\" "
           "xmlns:style=\"urn:style\" xmlns:fo=\"urn:fo\" xmlns:table=\"urn:table\" xmlns:draw=\"urn:draw\" "
           "xmlns:svg=\"urn:svg\"><office:automatic-styles/><office:master-styles><text:p>"
           "<text:bookmark text:name=\"AkuTitel\"/></text:p></office:master-styles><office:body><office:text>"
        + body + "</office:text></office:body></office:document>";
}

}

TEST(ExaminationReport, ReplacesBookmarksAndPlacesPictures)
{
    // The text between the two AkuPferd marks is replaced even where it runs through a span, and
    // what follows stays.
    const QByteArray document = Template(
        "<text:p>Horse: <text:bookmark-start text:name=\"AkuPferd\"/>old <text:span>name</text:span>"
        "<text:bookmark-end text:name=\"AkuPferd\"/> <text:span>&amp;</text:span> more</text:p>"
        "<text:p><text:span><text:bookmark text:name=\"AkuBild\"/></text:span></text:p><text:p>End</text:p>");
    ExaminationReport report{.texts = {{"AkuPferd", "<Star>"}, {"AkuID", "7"}}, .title = "Doe / Star"};
    // The control character in the first finding isn't allowed in XML 1.0, so it has to vanish
    // from the result.
    const AkuDiagnosis diagnosis{.limb = "VL", .projection = "DP", .grade = "II", .findings = {"a\x01", "b"}};
    const QString picture = "Projektion:\tDP|Gliedmaße: \tVL|Klasse:\t\tII|eA==|a|b|";
    const QString begin = "|Horse: <Star> & more||" + picture;
    // The first page takes one picture and later pages two, so 4 pictures fill pages of 1, 2 and
    // 1. The title appears only in the cases with several pages. The picture's data "x" is
    // embedded as Base64, hence eA==.
    const std::pair<int, QString> cases[] = {{1, begin + "End|"},
        {3, "Doe / Star" + begin + "<page>" + picture + "|" + picture + "End|"},
        {4, "Doe / Star" + begin + "<page>" + picture + "|" + picture + "<page>" + picture + "End|"}};
    for (const auto& [count, text] : cases) {
        report.pictures.assign(count, {"x", diagnosis});
        QStringList missing;
        EXPECT_EQ(TextOf(FillTemplate(document, report, missing)), text) << count;
        // AkuID has a text but no bookmark in the template, which is reported and doesn't stop the
        // filling.
        EXPECT_EQ(missing, QStringList("AkuID"));
    }
    QStringList missing;
    EXPECT_THROW(FillTemplate(Template("<text:p/>"), report, missing), Exception);
    // The closing tags of the template take 46 characters, so cutting 40 leaves an unfinished tag.
    EXPECT_THROW(FillTemplate(document.left(document.size() - 40), report, missing), Exception);
}

TEST(ExaminationReport, KnowsTheGradesHoweverTheyAreWritten)
{
    // Whole classes have odd ranks and the steps between them even ones: II-III is 4, between 3
    // and 5. Spaces don't matter, but case does, and 0 means no known class.
    const std::pair<const char*, int> cases[] = {
        {"I", 1}, {"I - II", 2}, {"II-III", 4}, {" II -III ", 4}, {"IV", 7}, {"", 0}, {"V", 0}, {"ii", 0}};
    for (const auto& [grade, rank] : cases)
        EXPECT_EQ(ClassRank(grade), rank) << grade;
    // The empty finding 2 is dropped, and the missing 3 doesn't end the list.
    const AkuDiagnosis diagnosis =
        ParseDiagnosis("[Ankaufsuntersuchung]\r\nGliedmasse=hinten rechts ü\r\n"
                       "Klasse=III\r\n[Befundzeilen]\r\n1=Spat\r\n2=\r\n4=Chip\r\n");
    EXPECT_EQ(diagnosis.limb, "hinten rechts ü");
    EXPECT_EQ(diagnosis.grade, "III");
    EXPECT_EQ(diagnosis.findings, (QStringList{"Spat", "Chip"}));
}

TEST(StudyReports, ReadsDefinitions)
{
    struct Case
    {
        const char* lines;
        const char* result; // "tag id report" of each definition, or the problem
    };
    const Case cases[] = {
        {"<Exams>\n\n</Exams>", ""},
        {"<Exam TAG=\"0010,0020\" ID=\"7\" REPORT=\"a b.pdf\" />", "100020 7 a b.pdf;"},
        {" <exam report = \"r\" id=\"7\"  tag=\"0020-000d\">", "20000d 7 r;"},
        {"<Exams>\n\n<Exam ID=\"7\" TAG=\"10,20\" REPORT=\"r\"/>",
            "Format Error: Use Format 0010,0010 for Tag Attribute. Line 3"},
        {"<Exam ID  \"7\"/>", "Parse Error - '=' expected at Position 11 Line 1"},
        {"<Exam ID=7/>", "Parse Error - \" expected at Position 10 Line 1"},
        {"<Exam ID=\"7\" />", "Parse Error - TAG or ID or REPORT-Attribute expected at Position 16 Line 1"},
        {"<Exam ID=\"7\"", "Unexpected end of line at Position 13 Line 1"},
        {"ID=\"7\"", "Parse Error - <Exam ... > expected. Line 1"},
        {"Exams", "Parse Error - Unknown Format at Position 1 Line 1"},
    };
    for (const Case& test : cases) {
        QString result;
        try {
            // Tags are printed in hexadecimal without leading zeros, so 0010,0020 becomes 100020.
            for (const auto& [tag, id, report] : ParseReportLines(QString(test.lines).split('\n')))
                result += QStringLiteral("%1 %2 %3;").arg(tag, 0, 16).arg(id, report);
        } catch (const Exception& error) {
            result = error.Message();
        }
        EXPECT_EQ(result, test.result) << test.lines;
    }
}

TEST(StudyReports, AreOfferedForTheirStudyAndOnlyFromTheDisc)
{
    // The disc is a subfolder, so that secret.pdf can lie beside it, outside but within reach of a
    // relative path.
    const QTemporaryDir folder;
    const QDir disc(folder.filePath("disc"));
    disc.mkpath("REPORTS");
    const auto write = [&](const QString& name, const QByteArray& content) {
        QFile file(folder.filePath(name));
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write(content);
    };
    write("secret.pdf", "%PDF-1.4");
    write("disc/REPORTS/DOE.PDF", "%PDF-1.4");
    write("disc/run.sh", "#!/bin/sh\n");
    const QString outside = folder.filePath("secret.pdf");
    ASSERT_TRUE(QFile::link(outside, disc.filePath("REPORTS/LINK.PDF")));
    // The file starts with a UTF-8 byte order mark and has Windows line ends. Its first definition
    // has the ID 1.2 too, but for another tag, so it must not hide the second, whose path differs
    // from the real one in case and separator.
    write("disc/REPORTS.DEF",
        "\xEF\xBB\xBF<Exams>\r\n<Exam TAG=\"0008,0050\" ID=\"1.2\" REPORT=\"lacking.pdf\"/>\r\n"
        "<Exam TAG=\"0020,000D\" ID=\"1.2\" REPORT=\"reports\\doe.pdf\"/>\r\n"
        "<Exam TAG=\"0020,000D\" ID=\"1.3\" REPORT=\"..\\secret.pdf\"/>\r\n"
        "<Exam TAG=\"0020,000D\" ID=\"1.4\" REPORT=\""
            + outside.toUtf8()
            + "\"/>\r\n<Exam TAG=\"0020,000D\" ID=\"1.5\" REPORT=\"run.sh\"/>\r\n"
              "<Exam TAG=\"0020,000D\" ID=\"1.6\" REPORT=\"reports\\link.pdf\"/>\r\n</Exams>");
    const TStudyReports reports(disc.path());
    // Nothing is offered for a path that leaves the disc, be it relative, absolute or through a
    // link, nor for a script on the disc or a study without definition.
    const std::pair<const char*, QString> cases[] = {{"1.2", disc.filePath("REPORTS/DOE.PDF")}, {"1.3", ""},
        {"1.4", ""}, {"1.5", ""}, {"1.6", ""}, {"1.7", ""}};
    for (const auto& [study, file] : cases)
        EXPECT_EQ(reports.Find({{tag::StudyInstanceUID, VR::UI, study}}), file) << study;
}
