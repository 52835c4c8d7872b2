// Items made from a file, from which images read their pixels when they are asked for.
#pragma once

#include <QString>

class IDataItem;

class ISourceFile
{
public:
    virtual ~ISourceFile() = default;
    // The file is there and still the one from which the item was made. Otherwise nothing more can be read.
    virtual bool IsIntact() const = 0;
    // Whether the file was complete. One that was cut off lacks texts, and its pixels are black from there
    // on.
    virtual bool IsWhole() const { return true; }
    // From now on it can be read whatever becomes of the file. For images that aren't stored yet: whoever
    // gave them may tidy up. To be called before others have the item.
    virtual void Keep() { }
    // A name of what is kept when the file has gone, or another one has taken its place; else empty.
    virtual QString FindKept() const { return {}; }
    // The other item has the same picture, as when it was made from the file after somebody had corrected its
    // header. Any thread.
    virtual bool HasPixelsOf(const IDataItem& /*now*/) const { return false; }
    // The file was written anew, as when somebody has corrected whose it is: the item gets the header of
    // another one that was made from it since. Its pixels stay, and what others keep with it. False when they
    // are two different pictures. Main thread.
    virtual bool TakeHeader(const IDataItem& /*now*/) { return false; }
};
