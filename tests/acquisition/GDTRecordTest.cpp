/*
 * Checks both directions of the record that is exchanged as lines of length, field number and
 * content. The first test reads a text with damaged lines, the second fills a record and compares
 * what it writes line by line, which Lines allows by splitting at the line ends. Both map one
 * field to a number of their own before they build the record.
 */
#include "acquisition/gdt/GDTRecord.h"
#include "frame/config/exchange/WorklistSCPConfig.h"

#include <gtest/gtest.h>

namespace {

QStringList Lines(const TGDTRecord& record)
{
    return QString::fromLatin1(record.Write()).split("\r\n", Qt::SkipEmptyParts);
}

TEST(GDTRecord, IsReadByTheNumbersOfItsFields)
{
    GDTConfig().Mappings.Id = "4711";
    TGDTRecord record("6310", GDTConfig());
    // The lengths of the second and third line are one too high, 013 for 12 bytes, so the line
    // ends decide.
    record.Read("01380006301\r\n0133000123\r\n0174711P-4711x\r\n0146220first\r\n0156220second\r\n"
                "0163101M\xFCller\r\nshort\r\n013    lost\r\n");
    EXPECT_EQ(record.Get(GDTField::RecordType), "6301");
    EXPECT_EQ(record.Get(GDTField::PatientNumber), "P-4711x") << "the practice's own field says it better";
    EXPECT_EQ(record.GetLines(GDTField::Findings), QStringList({"first", "second"}));
    EXPECT_EQ(record.GetAllFields().at("6220"), "first/second");
    EXPECT_EQ(record.Get(GDTField::LastName), QString::fromUtf8("Müller"));
    EXPECT_EQ(record.Get(GDTField::Version), "") << "only what the file gives";
}

TEST(GDTRecord, WritesItsFieldsInOrderWithTheirLengths)
{
    GDTConfig().Mappings.Date = "7777";
    TGDTRecord record("6310", GDTConfig());
    record.Set(GDTField::ExamDate, "10012027");
    record.Set(GDTField::PatientNumber, "7");
    record.AddExtraField("3999", "more");
    record.Set(GDTField::FileFormat, "JPG");
    record.Set(GDTField::FileContent, "Preview");
    record.SetLines(GDTField::FileReferences, {"a", "b"});
    record.SetLines(GDTField::Comments, {"Knee\r\n0133000999", ""});
    // A length counts itself, the number, the content and the line end: 3 + 4 + 4 + 2 = 013.
    // Breaks inside a comment become blanks, or 0133000999 would pass for a field.
    QStringList expected{"01380006310", "0148100%1", "01392182.10", "01030007", "0133999more",
        "0168402KORVUYT", "017777710012027", "0126203JPG", "0166204Preview", "0106205a", "0126203JPG",
        "0166204Preview", "0106205b", "0256227Knee  0133000999", "0096227"};
    const auto withLength = [&] {
        QStringList lines = expected;
        lines[1] = lines[1].arg(record.Write().size(), 5, 10, QChar(u'0'));
        return lines;
    };
    EXPECT_EQ(Lines(record).join('\n').toStdString(), withLength().join('\n').toStdString());

    WorklistSCPConfig().Use6305ForResponse = true;
    expected.replaceInStrings("6203", "6303")
        .replaceInStrings("6204", "6304")
        .replaceInStrings("6205", "6305");
    EXPECT_EQ(Lines(record).join('\n').toStdString(), withLength().join('\n').toStdString());
}

}
