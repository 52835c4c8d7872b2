/*
 * Finds files that carry the same SOP instance UID and decides which of them can be left out.
 * FindDoubleImages goes through them in the order of the list and keeps one file for each UID,
 * against which ChooseFile judges the next. The file that yields is a copy; one with another
 * patient or picture, or that can't be compared, goes to the others.
 */
#include "browser/export/DoubleImages.h"

#include "data/codecs/FrameCodec.h"
#include "database/store/KnownImage.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/identity/ImagedPatient.h"

namespace {

enum class Kept
{
    Former,
    Later,
    Both
};

// The later file is mostly that of the image database, which is found again when it is moved.
Kept ChooseFile(const QString& former, const QString& later)
{
    if (!IsExistingFile(former)) // the former file was temporary, and has gone
        return Kept::Later;
    try {
        TDicomObject formerHeader;
        formerHeader.LoadFromFile(former);
        TDicomObject image;
        image.LoadFromFile(later);
        if (!IsSamePatient(PatientOf(formerHeader.Data()), PatientOf(image.Data())))
            return Kept::Both;
        const KnownImage known = CompareWithStored(image, former);
        if (known == KnownImage::Other)
            return Kept::Both;
        // The later file yields only when it is incomplete, or merely similar and compressed with
        // losses.
        const bool hasLosses = known == KnownImage::Similar && IsLossySyntax(image.GetTransferSyntax());
        return hasLosses || !image.IsComplete() ? Kept::Former : Kept::Later;
    } catch (const Exception&) { // a file that can't be read isn't compared
        return Kept::Both;
    }
}

}

DoubleImages FindDoubleImages(const TStoreImages& files)
{
    DoubleImages result;
    QHash<QString, QString> known;
    for (int i = 0; i < files.GetCount(); ++i) {
        const QString file = files.GetFilePath(i);
        // A reference, so that a later file can take the place of the former. When b is preferred
        // to a, a becomes a copy and c is compared with b.
        QString& former = known[files.Items()[i].sopInstanceUID];
        if (former.isEmpty()) {
            former = file;
            continue;
        }
        switch (ChooseFile(former, file)) {
        case Kept::Former:
            result.copies << file;
            break;
        case Kept::Later:
            result.copies << std::exchange(former, file);
            break;
        case Kept::Both:
            result.others << file;
        }
    }
    return result;
}
