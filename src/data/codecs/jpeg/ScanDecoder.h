// Decodes the scans of one frame into a picture.
#pragma once

#include "data/codecs/jpeg/HuffmanDecoder.h"

class ScanDecoder
{
public:
    virtual ~ScanDecoder() = default;
    virtual void Decode(const JpegScan& scan, const JpegTables& tables, EntropyData& data) = 0;
    // Every component was decoded.
    virtual bool IsComplete() const = 0;
    virtual DecodedPicture Finish(const JpegTables& tables, JpegColour colour) = 0;
};

// SOF3: samples told from their neighbours.
std::unique_ptr<ScanDecoder> MakeLosslessDecoder(const JpegFrame& frame);
// SOF1 with 12 bits a sample.
std::unique_ptr<ScanDecoder> MakeDctDecoder(const JpegFrame& frame);
