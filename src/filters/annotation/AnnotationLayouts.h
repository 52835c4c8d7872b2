// Which facts of an image stand in the corners of its picture.
#pragma once

#include "foundation/dicom/Tag.h"

#include <QString>

#include <array>
#include <vector>

class TIniFile;

// Lines 1 to 6 stand top left, 7 to 12 bottom left, 13 to 18 top right, 19 to 24 bottom right, each from top
// to bottom.
inline constexpr int kCornerLines = 24;

struct AnnotationItem
{
    DicomTag tag = 0;
    QString caption{}; // in front of the value

    bool operator==(const AnnotationItem&) const = default;
};

// The layouts that an administrator wrote into Display.ini: each section with a modality, one line a fact
// ("1=16,16,Name:" is Patient's Name).
class AnnotationLayouts
{
public:
    using Lines = std::array<const AnnotationItem*, kCornerLines>; // null: nothing stands there

    AnnotationLayouts() = default;
    // A file may be older than the layout of a modality. That is the standard one then, except for lines in
    // which the file has a default of its own.
    AnnotationLayouts(const TIniFile& file, const TIniFile& standard);

    // A line that the modality has no layout for is that of the layout "default".
    Lines GetLines(const QString& modality) const;

private:
    struct Entry
    {
        QString modality;
        int line; // from 1
        AnnotationItem item;
    };

    static std::vector<Entry> Read(const TIniFile& file);

    std::vector<Entry> m_entries;
};
