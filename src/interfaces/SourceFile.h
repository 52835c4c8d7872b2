// Items made from a file, from which images read their pixels when they are asked for.
#pragma once

class ISourceFile
{
public:
    virtual ~ISourceFile() = default;
    // The file is there and still the one from which the item was made. Otherwise nothing more can be read.
    virtual bool IsIntact() const = 0;
    // Nothing was missing in it: pixels of a file that was cut off are black from there on, texts are gone.
    virtual bool IsWhole() const { return true; }
};
