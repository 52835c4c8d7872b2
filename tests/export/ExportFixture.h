// Images on disk, opened as the workstation does.
#pragma once

#include "data/buffers/BufferAllocator.h"
#include "data/codecs/PictureFormats.h"
#include "data/items/DicomDataFactory.h"
#include "export/DicomExporter.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/measurements/Shutter.h"
#include "filters/transform/TransformationSetting.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "foundation/services/PluginServices.h"
#include "support/ConfigFiles.h"
#include "support/StandardFilters.h"
#include "support/TestFiles.h"
#include "viewer/views/DicomViewFactory.h"

#include <gtest/gtest.h>

// Registers the buffer, codec, view and filter services a test needs, and offers helpers that open
// a DICOM file, change its filter settings and render it. Googletest builds a new fixture for each
// test, so the constructor fills the shared service registry and the destructor shuts it down
// again. A test starts with Open, may change the view through Turn or Draw, and calls Show for the
// picture. Turn and Draw take the view as const, yet they edit the settings it refers to.
class ExportFixture : public testing::Test
{
protected:
    ExportFixture()
    {
        TPluginServices& services = TPluginServices::Instance();
        services.Register<IBufferAllocator>(std::make_shared<TBufferAllocator>());
        RegisterCodecFactories();
        services.Register<IViewFactory>(std::make_shared<TDicomViewFactory>());
        RegisterStandardFilters(services);
        services.Register<IFilter>(std::make_shared<TShutterFilter>());
        services.Register<IFilter>(std::make_shared<TMeasurementsFilter>());
        services.InitializeAll();
    }
    ~ExportFixture() override { TPluginServices::Instance().Shutdown(); }

    static std::shared_ptr<IViewItem> Open(const QString& path)
    {
        const auto view =
            TDicomViewFactory().CreateViewItem(TDicomDataFactory().CreateItem({.fileName = path}), 0);
        if (view)
            view->SetStateLoaded(false); // else a small radiograph opens pixel for pixel
        return view;
    }
    static std::shared_ptr<TWindowLevelFS> WindowOf(const IViewItem& view)
    {
        return std::dynamic_pointer_cast<TWindowLevelFS>(view.FindFilterSetting(filterid::WindowLevel));
    }
    static std::shared_ptr<TLTransformationFS> PlaceOf(const IViewItem& view)
    {
        return std::dynamic_pointer_cast<TLTransformationFS>(
            view.FindFilterSetting(filterid::Transformation));
    }
    static void Turn(const IViewItem& view, Orientation orientation)
    {
        // PlaceOf is dereferenced unchecked, so the view must have a transformation setting.
        EditValues(
            *PlaceOf(view), nullptr, [&](TransformationValues& values) { values.orientation = orientation; });
    }
    static void Draw(const IViewItem& view, const std::vector<Graphic>& graphics)
    {
        EditValues(
            *FindMeasurements(view), nullptr, [&](MeasurementValues& values) { values.graphics = graphics; });
    }
    static QImage Show(IViewItem& view, QSize size)
    {
        const auto target = FindService<IBufferAllocator>()->AllocBitmapBuffer(size.width(), size.height());
        EXPECT_EQ(view.FilterInto(*target, true), RenderResult::Done);
        // The deep copy lets the picture outlive the buffer, which is released on return.
        return target->GetImage().copy();
    }
    // The greatest difference of two pictures in grey levels; 255 when their sizes differ.
    static int Difference(const QImage& a, const QImage& b)
    {
        // Only red is compared, which is enough for grey pictures. Pixels of 100 and 103 give 3.
        int difference = a.size() == b.size() ? 0 : 255;
        for (int y = 0; difference < 255 && y < a.height(); ++y)
            for (int x = 0; x < a.width(); ++x)
                difference = std::max(difference, std::abs(qRed(a.pixel(x, y)) - qRed(b.pixel(x, y))));
        return difference;
    }

    // Destroyed after the destructor's body, so the services shut down while this object still
    // exists.
    ConfigFiles files;
};

// The custom turn isn't named here and keeps its default.
inline constexpr DicomExportOptions kEverything{.includePreprocessingFilter = true,
    .includeStandardFilter = true,
    .includeMeasurementsOverlay = true,
    .includeMarkers = true,
    .includeShutter = true,
    .includeMirrorRotate = true};
