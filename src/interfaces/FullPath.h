// Where an image file was looked for, and where it is.
#pragma once

#include <QColor>
#include <QString>

#include <memory>

// A folder in which image files are looked for.
class ISearchPath
{
public:
    virtual ~ISearchPath() = default;
    virtual QString GetPath() const = 0;      // ends in a slash
    virtual QString GetName() const = 0;      // shown to the user
    virtual QColor GetFocusColor() const = 0; // marks images from there
    virtual bool
    GetFlag() const = 0; // belongs to the workstation itself: the picture folder or an online archive
};

// The disc or other medium that holds a file.
class IMediaInfo
{
public:
    virtual ~IMediaInfo() = default;
    virtual QString GetMediaLabel() const = 0;
};

// The answer to a look-up. It belongs to one thread at a time.
class IFullPath
{
public:
    virtual ~IFullPath() = default;

    virtual QString GetFileName() const = 0; // as it was asked for
    bool IsResolved() const { return !GetFullImagePath().isEmpty(); }

    virtual QString GetFullImagePath() const = 0; // empty when nothing was found
    virtual void SetFullImagePath(const QString& path) = 0;
    virtual QString
    GetFullSmallPicPath() const = 0; // where the thumbnail belongs, whether it is there or not
    virtual std::shared_ptr<const ISearchPath> GetSearchPath() const = 0; // null when nothing was found

    bool HasMediaInfo() const { return GetMediaInfo() != nullptr; }
    virtual std::shared_ptr<const IMediaInfo> GetMediaInfo() const = 0;
    virtual void SetMediaInfo(std::shared_ptr<const IMediaInfo> info) = 0;
};
