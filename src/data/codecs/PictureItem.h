// Pictures that aren't DICOM objects, and the decoders of single frames of such objects.
#pragma once

#include "data/codecs/DecodedPicture.h"
#include "data/items/DataItemBase.h"
#include "foundation/files/FileMark.h"
#include "foundation/frames/InterlockedObjects.h"
#include "interfaces/SourceFile.h"

// The joined bytes of the source, or as many of them as asked for. Raises EInOutError when the file can't be
// read.
QByteArray ReadSource(const ItemSource& source, qint64 limit = std::numeric_limits<qint64>::max());

// How the pixels of a frame must lie when the source is part of a DICOM object; null for a file of its own.
const PixelDescription* FindExpectedLayout(const ItemSource& source);

// A picture of one frame. Its file is read when the pixels are asked for.
class TPictureItem : public TDataItemBase<TInterlockedObjects>, public ISourceFile
{
public:
    // Raises EInOutError when the file can't be read and ECodecError when the pixels can't be decoded.
    using Loader = std::function<PixelBlockPtr(const ItemSource& source, const PixelDescription& layout)>;

    // undecodable: the status of a frame that can't be decoded. acqCodecFailure is final.
    TPictureItem(const ItemSource& source, const PixelDescription& layout, const QString& transferSyntax,
        TAcquisitionStatus undecodable, Loader load);

    bool IsIntact() const override;

    const PixelDescription& GetPixelDescription() const override { return m_layout; }
    QString GetTransferSyntaxUID() const override { return m_transferSyntax; }

    // A picture knows nothing of these.
    QString GetModality() const override { return {}; }
    QString GetFrameOfReferenceUID() const override { return {}; }
    int GetInstanceNumber() const override { return 0; }
    QString GetSeriesNumber() const override { return {}; }
    QString GetStoredSeriesInstanceUID() const override { return {}; }
    int GetMammoView() const override { return 0; }

protected:
    TAcquisitionStatus LoadFrame(int frame, PixelBlockPtr& pixels) override;

private:
    ItemSource m_source;
    std::optional<TFileMark> m_mark; // of a file that is read again for the pixels
    PixelDescription m_layout;
    QString m_transferSyntax;
    TAcquisitionStatus m_undecodable;
    Loader m_load;
};
