#pragma once

#include <QIcon>

// The name of an icon of the theme, or of a resource. "tiles 2x3" is drawn: the theme has no picture of
// columns and rows.
QIcon CommandIcon(const QString& name);
