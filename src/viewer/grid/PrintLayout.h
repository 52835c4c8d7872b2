// Tiles of a printed film sheet.
#pragma once

#include "viewer/grid/Layout.h"

#include <QString>

// Follows an Image Display Format (2010,0010): "STANDARD\columns,rows", or "ROW\" and "COL\" with the number
// of images of each row or column.
class TPrintLayout : public TLayout
{
public:
    TPrintLayout() { Update(); }

    // An EAbort tells what is wrong with the text; the layout then stays as it was.
    void SetDisplayFormat(const QString& text);
    // Without blanks between the numbers.
    QString GetDisplayFormat() const;

    void SetSpacing(int spacing); // pixels between tiles
    int GetSpacing() const { return m_spacing; }

protected:
    std::vector<QRect> CalculateTiles() const override;

private:
    enum class Kind
    {
        Standard,
        Row,
        Column
    };
    struct Format
    {
        Kind kind = Kind::Standard;
        std::vector<int> numbers = {1, 1};
    };
    static Format Parse(const QString& text);

    Format m_format;
    int m_spacing = 1;
};
