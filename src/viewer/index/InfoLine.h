// Texts of the picture index that the user has put together.
#pragma once

#include <QString>

class IDataItem;

// "tag$00100010" becomes the value of that element of the item's header; "<empty>" stands for one that is
// missing. An item without header has no values.
QString ExpandInfoLine(IDataItem& item, const QString& line);
