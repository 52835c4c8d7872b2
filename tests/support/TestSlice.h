// An axial CT slice that knows where it lies.
#pragma once

#include "support/TestHeader.h"
#include "support/TestImageItem.h"

// Builds its own header and lets the base class read frame facts from it.
class TestSlice : public TestImageItem
{
public:
    // Its pixels are squares of that many millimetres.
    TestSlice(int side, double spacing, double height)
        : TestImageItem({.rows = side,
            .columns = side,
            .bitsAllocated = 16,
            .bitsStored = 12,
            .highBit = 11,
            .photometricInterpretation = QStringLiteral("MONOCHROME2")})
        , m_header(MakeHeader({{tag::ImageOrientationPatient, "1\\0\\0\\0\\1\\0"},
              {tag::WindowCenter, "1500"}, {tag::WindowWidth, "3000"}}))
    {
        // Rows run along x and columns along y, so slices differ only in z: height 5 gives 0, 0,
        // 5.
        m_header->SetString(tag::ImagePositionPatient, QStringLiteral("0\\0\\%1").arg(height));
        // Both places take the same number, which makes the pixels square.
        m_header->SetString(tag::PixelSpacing, QStringLiteral("%1\\%1").arg(spacing));
        dataset = m_header.get();
        modality = QStringLiteral("CT");
        frameOfReferenceUID = QStringLiteral("1.5");
    }

private:
    // Owns what dataset points to; being const, it can't be exchanged under that pointer.
    const std::unique_ptr<TDataset> m_header;
};
