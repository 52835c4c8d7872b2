/*
 * Creates single elements from raw bytes and datasets from typed values, then reads them back or
 * compares the bytes that were written. Make gives one private tag whatever representation a case
 * needs, and faults are compared by the text of the exception that Message catches. The dataset
 * tests cover order, replacement, copies that outlive their source and a representation that
 * depends on another element.
 */
#include "foundation/dicom/Dataset.h"
#include "foundation/dicom/DicomException.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

constexpr DicomTag kPrivate = 0x00091001;

std::unique_ptr<TElement> Make(VR vr, const QByteArray& bytes)
{
    return TElement::CreateFromData(kPrivate, bytes, vr);
}

// An empty result means that nothing was thrown, so a case with an empty message expects success.
QString Message(const std::function<void()>& call)
{
    try {
        call();
    } catch (const Exception& error) {
        return error.Message();
    }
    return {};
}

}

TEST(Element, ReadsValuesByIndex)
{
    const auto numbers = Make(VR::IS, "12\\ 34 \\56");
    EXPECT_EQ(numbers->GetVM(), 3);
    EXPECT_EQ(numbers->GetIntValue(1), 34);
    EXPECT_EQ(numbers->GetFloatValue(2), 56);

    EXPECT_EQ(Make(VR::DS, "1,5")->GetFloatValue(), 1.5);
    // Binary values are little endian: FE FF is 0xFFFE, which is -2 in 16 signed bits.
    EXPECT_EQ(Make(VR::SS, QByteArray("\x01\x00\xFE\xFF", 4))->GetIntValue(1), -2);
    EXPECT_EQ(Make(VR::UL, QByteArray("\xFE\xFF\xFF\xFF", 4))->GetIntValue(), 4294967294);
    EXPECT_EQ(Make(VR::AT, QByteArray("\x28\x00\x10\x00", 4))->GetTagValue(), 0x00280010u);
    EXPECT_EQ(Make(VR::DT, "20240131123045+0100")->GetDateTimeValue().time(), QTime(12, 30, 45));
    // The second value is the bytes space, B, NUL, C: the space is dropped and the text ends at
    // the NUL.
    EXPECT_EQ(Make(VR::LO, QByteArray("A\\ B\0C", 6))->GetTextValue(1), "B");
    EXPECT_EQ(Make(VR::LT, "A\\B")->GetTextValue(), "A\\B"); // long texts are one value
    EXPECT_EQ(Make(VR::LT, "A\\B")->GetVM(), 1);
    EXPECT_EQ(Make(VR::OW, "1234")->GetVM(), 1);
    EXPECT_EQ(Make(VR::US, "")->GetVM(), 0);
    EXPECT_EQ(Make(VR::US, "")->AsInt(), std::nullopt);
}

TEST(Element, WritesValuesByIndex)
{
    const auto numbers = Make(VR::IS, "1");
    numbers->SetIntValue(7, 3);
    // Index 3 needs three separators, so the values between are empty; in the binary element below
    // they are zeros of two bytes each.
    EXPECT_EQ(numbers->GetRawData(), "1\\\\\\7");

    const auto words = Make(VR::US, "");
    words->SetIntValue(7, 3);
    EXPECT_EQ(words->GetRawData(), QByteArray("\0\0\0\0\0\0\7\0", 8));

    const auto decimal = Make(VR::DS, "");
    // A DS value has at most 16 characters, so signs, leading zeros and exponents cost digits; the
    // quotient makes the tolerance relative to the value.
    for (const double value : {1.0 / 3, -1e-7 / 3, 123456789012345678.0, -0.1}) {
        decimal->SetFloatValue(value);
        EXPECT_LE(decimal->GetRawData().size(), 16);
        EXPECT_NEAR(decimal->GetFloatValue() / value, 1, 1e-9);
    }

    const auto tags = Make(VR::AT, "");
    tags->SetTagValue(0x00280010);
    EXPECT_EQ(tags->GetRawData(), QByteArray("\x28\x00\x10\x00", 4));

    // 70000 doesn't fit the 16 bits of this tag: CreateFromInteger keeps the lower ones, 4464,
    // whereas SetIntValue throws for the same number.
    EXPECT_EQ(TElement::CreateFromInteger(0x00280010, 70000)->GetIntValue(), 70000 - 65536);
}

TEST(Element, NamesTheFaultOfAnAccess)
{
    struct Case
    {
        const char* message;
        std::function<void()> call;
    };
    // Two bytes are one US value, so both 1 and -1 are bad indexes, and three bytes can't be US at
    // all but are fine for OB.
    const Case cases[] = {
        {"Element is empty!", [] { Make(VR::IS, "")->GetIntValue(); }},
        {"Element not found!", [] { Make(VR::IS, "1\\2\\3")->GetIntValue(3); }},
        {"'x1' is not a whole number.", [] { Make(VR::IS, "x1")->GetIntValue(); }},
        {"Element out of Range!", [] { Make(VR::US, "12")->GetIntValue(1); }},
        {"Element out of Range!", [] { Make(VR::US, "12")->GetIntValue(-1); }},
        {"Conversion Failure", [] { Make(VR::LO, "12")->GetIntValue(); }},
        {"Conversion Failure", [] { Make(VR::OB, "12")->SetAsString("x"); }},
        {"Value out of Range!", [] { Make(VR::US, "")->SetIntValue(70000); }},
        {"Value out of Range!", [] { Make(VR::UL, "")->SetIntValue(-1); }},
        {"Value out of Range!", [] { Make(VR::DS, "")->SetFloatValue(std::nan("")); }},
        {"", [] { Make(VR::SL, "")->SetIntValue(-1); }},
        {"Invalid Data Format!", [] { Make(VR::DA, "2024/1/1")->GetDateTimeValue(); }},
        {"DateTime Conversion Failure - unkown VR", [] { Make(VR::LO, "20240101")->GetDateTimeValue(); }},
        {"Data Size error!", [] { Make(VR::US, "123"); }},
        {"", [] { Make(VR::OB, "123"); }},
        {"Unknown Dicom Tag!", [] { TElement::CreateFromString(kPrivate, "x"); }},
        {"Element is not a string value!", [] { TElement::CreateFromString(0x00280010, "x"); }},
        {"Element is not an integer value!", [] { TElement::CreateFromInteger(0x00100010, 1); }},
        {"ListIndexError", [] { TDataset().GetElement(-1); }},
    };
    for (const Case& c : cases)
        EXPECT_EQ(Message(c.call), c.message);
}

TEST(Dataset, KeepsElementsInPlace)
{
    TDataset dataset;
    dataset.SetString(tag::PatientName, "Doe^John");
    dataset.SetInt(tag::Rows, 512);
    dataset.SetString(tag::Modality, "CT");
    dataset.SetInt(tag::InstanceNumber, 3);
    dataset.SetFloat(tag::RescaleSlope, 0.5);
    // Setting a tag again replaces its value; the order of the elements is that of their tags, not
    // of the calls.
    dataset.SetString(tag::PatientName, "Roe^Jane");
    dataset.MakeSequence(0x00081140).Add().SetString(0x00081155, "1.2.3");

    std::vector<DicomTag> tags;
    for (const auto& element : dataset)
        tags.push_back(element->GetTag());
    EXPECT_THAT(tags,
        testing::ElementsAre(
            tag::Modality, 0x00081140u, tag::PatientName, tag::InstanceNumber, tag::Rows, tag::RescaleSlope));

    const auto copy = dataset.Clone();
    // Cleared before the copy is read, so that elements or sequence items which still depended on
    // the original would show.
    dataset.Clear();
    EXPECT_EQ(copy->GetString(tag::PatientName), "Roe^Jane");
    EXPECT_EQ(copy->GetInt(tag::InstanceNumber), 3);
    EXPECT_EQ(copy->GetFloat(tag::RescaleSlope), 0.5);
    EXPECT_EQ(copy->GetSequence(0x00081140)->GetItem(0).GetString(0x00081155), "1.2.3");
    EXPECT_EQ(copy->GetInt(tag::Columns, -1), -1);
    EXPECT_EQ(copy->GetInt(tag::PatientName, -1), -1);
    EXPECT_TRUE(copy->Remove(tag::Rows));
    EXPECT_FALSE(copy->HasValue(tag::Rows));
}

TEST(Dataset, StoresPixelValuesWithTheSignOfThePixels)
{
    TDataset dataset;
    // Has to be set first: the padding value may be US or SS, and 1 here selects SS, without which
    // -2000 wouldn't fit.
    dataset.SetInt(tag::PixelRepresentation, 1);
    dataset.SetInt(0x00280120, -2000);
    EXPECT_EQ(dataset.Find(0x00280120)->GetVR(), VR::SS);
    EXPECT_EQ(dataset.GetInt(0x00280120), -2000);
}
