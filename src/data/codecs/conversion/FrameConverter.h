// Turns the frames of a DICOM file into those of another transfer syntax.
#pragma once

#include "data/codecs/conversion/SampleRange.h"
#include "data/codecs/conversion/SourceImage.h"

#include <stop_token>

// A stored value that needs more bits than the header says.
struct NeedsWholeWords
{
};

class FrameConverter
{
public:
    FrameConverter(
        SourceImage& source, const QString& transferSyntax, int quality, const std::stop_token& stop = {});

    const QString& Syntax() const { return m_syntax; }
    // Describes the written frames as they are when somebody decodes them.
    const PixelDescription& Layout() const { return m_layout; }

    // The samples of JPEG 2000 pictures take all bits, not just those stored.
    void UseWholeWords() { m_usesWholeWords = true; }
    // Tries all ways of prediction on the first frame.
    void FindBestPredictor();

    // May be called by several threads at once.
    QByteArray Convert(int index, int threads) const;

private:
    void PrepareHeader();
    void PrepareLossy();
    UsedValues FindUsed(const std::optional<PixelRange>& padding) const;
    void MapToJpeg(const SampleMapping& mapping);
    void RequireRange(const TPixelBlock& pixels) const;
    PixelBlockPtr MakePixels(int index, int threads) const;
    QByteArray Encode(const TPixelBlock& pixels, int threads) const;
    PixelDescription Jpeg2000Layout(const TPixelBlock& pixels) const;

    SourceImage& m_source;
    QString m_syntax;
    FrameCodec m_codec;
    int m_quality;
    std::stop_token m_stop;  // only the private compression looks at it, which is the slowest one
    int m_jpegBits = 0;      // how many bits a sample of lossy JPEG has; 0 for other syntaxes
    SampleMapping m_mapping; // from stored values to samples of lossy JPEG
    int m_predictor = 1;
    bool m_usesWholeWords = false;
    bool m_hadLosses = false; // the image was compressed with losses before
    PixelDescription m_layout;
};
