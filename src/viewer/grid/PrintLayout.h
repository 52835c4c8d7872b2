// Tiles of a printed film sheet.
#pragma once

#include "viewer/grid/DisplayFormat.h"
#include "viewer/grid/Layout.h"

class TPrintLayout : public TLayout
{
public:
    TPrintLayout() { Update(); }

    // An EAbort tells what is wrong with the text; the layout then stays as it was.
    void SetDisplayFormat(const QString& text);
    QString GetDisplayFormat() const { return m_format.ToText(); }

protected:
    std::vector<QRect> CalculateTiles() const override;

private:
    DisplayFormat m_format;
};
