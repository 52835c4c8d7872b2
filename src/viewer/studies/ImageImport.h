// How files and images that aren't stored yet get into the image database. The room that does it stands below
// this one and registers itself here.
#pragma once

#include "interfaces/RegisteredInterface.h"
#include "platform/Exception.h"

#include <QStringList>

#include <functional>
#include <memory>

class IDataItem;
class IViewerWindow;

// The user has cancelled one of the questions that belong to the import of an image.
class EImportCancelled : public EAbort
{
    using EAbort::EAbort;
};

// Stores images one after another. Those that had a series in common have one again.
class IImageImporter
{
public:
    virtual ~IImageImporter() = default;

    // Stores the image with everything that the user did to it. Answers the name of the stored file. Raises
    // when that fails, and when something would be lost if the image were closed now. Any thread but the main
    // one.
    virtual QString Import(const std::shared_ptr<IDataItem>& item) = 0;
};

class IImageImport : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{3D0B6C7F-8B7E-4C59-9D0C-64C1B7F0B3A5}";

    // Whether images can be stored: never in the viewer on a patient disc.
    virtual bool CanStore() const = 0;
    virtual std::unique_ptr<IImageImporter> CreateImporter() = 0;

    // Whether images that the user has told to save are still being stored in the background, or pictures
    // that he adds to a patient haven't come yet.
    virtual bool IsBusy() const = 0;

    // The stored image opens where the unsaved one was. The main thread only.
    virtual void ReplaceByStored(const std::shared_ptr<IDataItem>& item, const QString& storedFile) = 0;

    // Shows files in a window. Pictures and documents become objects of the patient on display there when the
    // user agrees. What can't be opened is named in a message; the others go to onEnd, in the main thread.
    using OpenedFiles = std::function<void(const QStringList& opened)>;
    virtual void Open(const QStringList& files, IViewerWindow& window, const OpenedFiles& onEnd = {}) = 0;
};
