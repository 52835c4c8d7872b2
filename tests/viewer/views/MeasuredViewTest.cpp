/*
 * Draws measurements in a view by handing mouse events straight to the filter, then counts the
 * pixels that they cover on the screen and in print. The image has two frames and an even grey, so
 * that each pixel unlike the corner has been drawn. One test compares screen and print; the other
 * draws while a second thread renders, prints and stores the same view.
 */
#include "data/buffers/BufferAllocator.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "foundation/ini/IniFile.h"
#include "foundation/ini/Serializer.h"
#include "support/StandardFilters.h"
#include "support/TestImageItem.h"
#include "support/TestViews.h"
#include "viewer/views/DicomViewItem.h"

#include <QDeadlineTimer>

#include <gtest/gtest.h>

namespace {

class MeasuredView : public testing::Test
{
protected:
    MeasuredView()
    {
        TPluginServices& services = TPluginServices::Instance();
        services.Register<IBufferAllocator>(std::make_shared<TBufferAllocator>());
        RegisterStandardFilters(services);
        services.Register<IFilter>(m_filter);
        services.InitializeAll();

        const auto image = std::make_shared<TestImageItem>(PixelDescription{.rows = 200,
                                                               .columns = 200,
                                                               .bitsAllocated = 8,
                                                               .bitsStored = 8,
                                                               .highBit = 7,
                                                               .photometricInterpretation = "MONOCHROME2"},
            2);
        image->LoadBuffer(0);
        m_view = TDicomViewItem::Create(image, 0);
        m_viewPort.resize(200, 200);
        m_viewPort.item = m_view;
        m_view->SetViewPort(&m_viewPort);
        m_view->Render();
    }
    ~MeasuredView() override
    {
        // The view was given the address of m_viewPort, which is destroyed before m_view as the
        // later member. So the view is closed here, while the port and the services still exist.
        m_view->InitDestroy();
        TPluginServices::Instance().Shutdown();
    }

    // With both points the same this is a plain click. A move names no button of its own, just the
    // one held down, as Qt reports it.
    void Drag(QPoint from, QPoint to)
    {
        m_filter->MouseDown(m_viewPort, {from, Qt::LeftButton, Qt::LeftButton, {}});
        m_filter->MouseMove(m_viewPort, {to, Qt::NoButton, Qt::LeftButton, {}});
        m_filter->MouseUp(m_viewPort, {to, Qt::LeftButton, {}, {}});
    }
    // Two clicks set the two ends. The tool is taken anew for each distance.
    void PlaceDistance()
    {
        m_filter->Take(FindGraphicKind("TKVUDistance"));
        Drag({50, 50}, {50, 50});
        Drag({150, 60}, {150, 60});
    }
    // Pixels that something is drawn on.
    int Print()
    {
        const auto target = FindService<IBufferAllocator>()->AllocBitmapBuffer(200, 200);
        EXPECT_EQ(m_view->FilterInto(*target, true), RenderResult::Done);
        return CountDrawn(target->GetImage());
    }
    int Show()
    {
        m_view->Render();
        QImage screen(200, 200, QImage::Format_RGB32);
        QPainter painter(&screen);
        m_view->Paint(painter);
        return CountDrawn(screen);
    }
    static int CountDrawn(const QImage& picture)
    {
        // The corner counts as background, so nothing may be drawn there.
        int count = 0;
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x)
                count += picture.pixel(x, y) != picture.pixel(0, 0);
        return count;
    }

    const std::shared_ptr<TMeasurementsFilter> m_filter = std::make_shared<TMeasurementsFilter>();
    std::shared_ptr<IViewItem> m_view;
    TestViewPort m_viewPort;
};

}

TEST_F(MeasuredView, ShowsHandlesOnTheScreenOnly)
{
    EXPECT_EQ(Show(), 0);
    PlaceDistance();
    const int selected = Show();
    const int printed = Print();
    EXPECT_GT(printed, 0);
    // This point lies well away from the line between (50,50) and (150,60), so the click takes the
    // selection and its handles away.
    m_filter->Click(m_viewPort, {{180, 180}, Qt::LeftButton, {}, {}});
    EXPECT_GT(selected, Show());
    EXPECT_GT(Show(), printed) << "the frame of the label";
    EXPECT_EQ(Print(), printed);

    m_view->SetFrameIndex(1);
    EXPECT_EQ(Show(), 0) << "it belongs to the other frame";
    m_view->SetFrameIndex(0);
    EXPECT_GT(Show(), 0);
}

TEST_F(MeasuredView, IsRenderedAndStoredWhileTheUserDraws)
{
    // Reads the measurements in each way the program does, while the loop below adds, moves and
    // deletes them.
    std::jthread other([&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            m_view->Render(true);
            Print();
            TIniFile file;
            TDataSerializer serializer(file);
            serializer.SetSection("General");
            FindMeasurements(*m_view)->WriteData(serializer.GetWriter());
        }
    });
    for (const QDeadlineTimer end(500); !end.hasExpired();) {
        PlaceDistance();
        // Moves the first end to (60,90). The middle of the line to (150,60) is then (105,75),
        // which is where the next drag takes hold of it to move the whole.
        Drag({50, 50}, {60, 90});
        Drag({105, 75}, {120, 120});
        DeleteSelectedGraphic(*m_view);
        EXPECT_TRUE(FindMeasurements(*m_view)->GetValues().graphics.empty());
    }
    // Assigning an empty thread asks the old one to stop and joins it, so the last picture is
    // painted with nobody else at work.
    other = {};
    EXPECT_EQ(Show(), 0);
}
