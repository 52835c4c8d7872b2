// How many images a printed film holds, and where they lie on it.
#pragma once

#include <QRect>
#include <QString>

#include <vector>

// An Image Display Format (2010,0010): "STANDARD\columns,rows", or "ROW\" and "COL\" with the number of
// images of each row or column.
struct DisplayFormat
{
    enum class Kind
    {
        Standard,
        Row,
        Column
    };

    Kind kind = Kind::Standard;
    std::vector<int> numbers = {1, 1};

    int CountCells() const;
    QString ToText() const; // without blanks
};

// One image when the text is empty. An EAbort tells what is wrong with others.
DisplayFormat ParseDisplayFormat(const QString& text);

// 0 when the text is no display format.
int CountDisplayFormatCells(const QString& text);

// The place of an image, the first being 0, with the gap between neighbours. Films are as high as their size
// says: on a landscape one the images lie on their left side.
QRect GetDisplayFormatCellRect(
    const DisplayFormat& format, int index, const QRect& area, int gap, bool isLandscape = false);
