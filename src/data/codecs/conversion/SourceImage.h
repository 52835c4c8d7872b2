// A DICOM file taken apart: the header, the frames, and what stands behind them.
#pragma once

#include "data/codecs/FrameCodec.h"
#include "foundation/dicom/DicomObject.h"

class SourceImage
{
public:
    explicit SourceImage(const QString& fileName);

    // Parts the frames from the header. Refuses images that can't be converted.
    void TakeApart(const QString& oddSizeMessage);

    TDataset& Header() { return m_object.Data(); }
    const QString& Syntax() const { return m_syntax; }
    bool IsEncapsulated() const { return m_object.IsEncapsulated(); }
    bool HasWords() const { return m_layout.bitsAllocated > 8 || m_vr == VR::OW; }
    int FrameCount() const { return m_frameCount; }
    const PixelDescription& Layout() const { return m_layout; } // describes the frames that ReadFrame gives

    // May be called by several threads at once.
    PixelBlockPtr ReadFrame(int index, int threads) const;

    void WriteHeader(QIODevice& device, const QString& transferSyntax);
    void WriteTrailer(QIODevice& device, const QString& transferSyntax);

private:
    void TakeElements();
    void DescribeFrames();
    void CheckFrames(const QString& oddSizeMessage) const;

    TDicomObject m_object;
    TDicomObject m_trailer;
    QString m_syntax;
    FrameCodec m_codec = FrameCodec::None;
    VR m_vr = VR::OW;
    int m_frameCount = 1;
    PixelDescription m_layout;
    PixelDescription m_decodedLayout; // as m_layout, with what decoders must know of the colours
};
