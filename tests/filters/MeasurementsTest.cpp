#include "filters/measurements/GraphicPainter.h"
#include "filters/measurements/MeasurementsFilter.h"

#include "FakeView.h"
#include "foundation/ini/IniFile.h"
#include "foundation/ini/Serializer.h"
#include "support/TestHeader.h"
#include "support/TestImageItem.h"

#include <gtest/gtest.h>

namespace {

// A distance on a view that was calibrated to 0.2 mm a pixel.
const QByteArray kFile = "[Object#000]\r\n"
                         "Classname=TKVUDistance\r\n"
                         "isChild=0\r\n"
                         "Point#000.X=120.5\r\n"
                         "Point#000.Y=88\r\n"
                         "Point#000.isVarPoint=1\r\n"
                         "Point#001.X=240\r\n"
                         "Point#001.Y=91.25\r\n"
                         "Point#001.isVarPoint=1\r\n"
                         "[Object#001]\r\n"
                         "Classname=TKVULabel\r\n"
                         "isChild=1\r\n"
                         "Text=23.91 mm\r\n"
                         "CLCenter.X=295\r\n"
                         "CLCenter.Y=135.5\r\n"
                         "[General]\r\n"
                         "PixelSize=0.2\r\n";

Graphic Text(const QString& text, QPointF place)
{
    return {.kind = FindGraphicKind(QStringLiteral("TKVULabel")), .label = place, .text = text};
}

class Measurements : public testing::Test
{
protected:
    Measurements() { m_filter->SetID(0); }

    std::shared_ptr<TMeasurementsFS> MakeSetting()
    {
        return std::dynamic_pointer_cast<TMeasurementsFS>(m_filter->CreateFilterSetting());
    }
    static void Read(TMeasurementsFS& setting, TIniFile& file)
    {
        TDataSerializer serializer(file);
        const ReadPass pass(serializer.GetReader());
        serializer.SetSection(setting.GetSection());
        setting.ReadData(serializer.GetReader());
    }
    static void Write(TMeasurementsFS& setting, TIniFile& file)
    {
        TDataSerializer serializer(file);
        WritePass pass(serializer.GetWriter());
        serializer.SetSection(setting.GetSection());
        setting.WriteData(serializer.GetWriter());
        pass.Commit();
    }
    static QStringList ClassNames(const TIniFile& file)
    {
        QStringList names;
        for (const QString& section : file.Sections())
            if (const auto name = file.Value(section, "Classname"))
                names << section.mid(7) + ' ' + *name;
        return names;
    }

    const std::shared_ptr<TMeasurementsFilter> m_filter = std::make_shared<TMeasurementsFilter>();
};

}

TEST_F(Measurements, AreReadAndWrittenKeyForKey)
{
    TIniFile file(kFile);
    const auto setting = MakeSetting();
    Read(*setting, file);
    const MeasurementValues values = setting->GetValues();
    ASSERT_EQ(values.graphics.size(), 1);
    EXPECT_EQ(values.graphics[0].points, (std::vector{QPointF(120.5, 88), QPointF(240, 91.25)}));
    EXPECT_EQ(values.graphics[0].label, QPointF(295, 135.5));
    EXPECT_EQ(values.calibration, 0.2);

    Write(*setting, file);
    const TIniFile original(kFile);
    for (const QString& section : original.Sections())
        EXPECT_EQ(file.Entries(section), original.Entries(section));
    EXPECT_EQ(file.Sections().size(), original.Sections().size());
}

TEST_F(Measurements, WhatAFileHoldsBesidesIsKept)
{
    TIniFile file(
        "[Object#000]\nClassname=TKVUDistance\nPoint#000.X=1\nPoint#000.Y=2\nPoint#001.X=3\nPoint#001.Y="
        "oops\n"
        "[Object#001]\nClassname=TNew\nKey=Value\n"
        "[Object#002]\nClassname=TKVULabel\nisChild=1\nText=of the new one\nCLCenter.X=1\nCLCenter.Y=1\n"
        "[Object#003]\nClassname=TKVUAngle\nPoint#000.X=1\nPoint#000.Y=2\nPoint#001.X=3\nPoint#001.Y=4\n"
        "Point#002.X=5\nPoint#002.Y=6\nExtra=7\n"
        "[Object#004]\nClassname=TKVULabel\nText=free\nCLCenter.X=8\nCLCenter.Y=9\n"
        "[Object#006]\nClassname=TKVULabel\nText=behind a gap\nCLCenter.X=8\nCLCenter.Y=9\n");
    const auto setting = MakeSetting();
    Read(*setting, file);
    auto graphics = setting->GetValues().graphics;
    ASSERT_EQ(graphics.size(), 2);
    EXPECT_FALSE(graphics[0].label) << "the next section is a text of its own";
    EXPECT_EQ(graphics[1].text, "free");

    EditValues(*setting, nullptr, [](MeasurementValues& values) {
        values.graphics.pop_back();
        values.graphics.push_back(Text("new", {1, 1}));
    });
    const QStringList kept{"000 TKVUAngle", "001 TKVULabel", "002 TKVULabel", "003 TKVUDistance", "004 TNew",
        "005 TKVULabel", "007 TKVULabel"};
    for (int i = 0; i < 2; ++i) {
        Write(*setting, file);
        EXPECT_EQ(ClassNames(file), kept);
    }
    EXPECT_EQ(file.Value("Object#000", "Extra"), "7");
    EXPECT_EQ(file.Value("Object#002", "Text"), "new");
    EXPECT_EQ(file.Value("Object#005", "Text"), "of the new one");

    const auto unread = MakeSetting(); // of a view that couldn't read its file
    EditValues(*unread, nullptr, [](MeasurementValues& values) { values.graphics = {Text("mine", {2, 2})}; });
    Write(*unread, file);
    EXPECT_EQ(ClassNames(file).size(), kept.size() + 1);
    EditValues(*unread, nullptr, [](MeasurementValues& values) { values.graphics.clear(); });
    Write(*unread, file);
    EXPECT_EQ(ClassNames(file).size(), kept.size());
}
