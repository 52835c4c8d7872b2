// Items that read their pixels from a file when they are asked for.
#pragma once

class ISourceFile
{
public:
    virtual ~ISourceFile() = default;
    // The file is there and still the one from which the item was made. Otherwise nothing more can be read.
    virtual bool IsIntact() const = 0;
};
