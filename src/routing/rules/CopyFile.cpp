/*
 * Finds a name in the folder for a copy of an image, comparing SOP Instance UIDs with whatever
 * already stands there. The same image, if complete, ends the search; an incomplete one is
 * replaced; any other file sends the loop on to the next number. The copy is made once, when the
 * first usable name turns up, and serves for every later attempt.
 */
#include "routing/rules/CopyFile.h"

#include "database/store/StoredFile.h"
#include "foundation/dicom/DicomObject.h"

#include <QFileInfo>

namespace {

enum class Found
{
    ThisImage,
    PartOfIt, // as broken transfers leave it
    AnotherFile
};

QString InstanceOf(const TDicomObject& image)
{
    return image.Data().GetString(tag::SOPInstanceUID);
}

Found Compare(const QString& path, const QString& source)
{
    TDicomObject image;
    // This load stands outside the try: a source that can't be read raises to the caller, while an
    // unreadable file at the path counts as another file and is left alone.
    image.LoadFromFile(source);
    try {
        TDicomObject other;
        other.LoadFromFile(path);
        if (InstanceOf(other) != InstanceOf(image))
            return Found::AnotherFile;
        return other.IsComplete() ? Found::ThisImage : Found::PartOfIt;
    } catch (const Exception&) {
        return Found::AnotherFile;
    }
}

// "I0000001.001", "I0000001-2.001" ...
QString NameOf(const QString& source, int number)
{
    const QFileInfo file(source);
    if (number == 1)
        return file.fileName();
    return QStringLiteral("%1-%2.%3").arg(file.completeBaseName()).arg(number).arg(file.suffix());
}

}

void CopyImageFile(const QString& source, const QString& folder)
{
    std::optional<TStoredFile> copy;
    const auto finish = [&] {
        copy->Flush();
        copy->Keep();
    };
    for (int number = 1;; ++number) {
        const QString name = NameOf(source, number);
        const bool isTaken = QFileInfo::exists(folder + name);
        const Found found = isTaken ? Compare(folder + name, source) : Found::AnotherFile;
        if (found == Found::ThisImage)
            return;
        if (isTaken && found == Found::AnotherFile)
            continue;
        if (!copy)
            copy.emplace(source, folder, FileOwner::User);
        if (found == Found::PartOfIt) {
            copy->Replace(name);
            return finish();
        }
        if (copy->MoveTo(name))
            return finish();
        // The loop's increment takes this back, so the same number is compared again.
        --number; // somebody else was quicker: look at that file
    }
}
