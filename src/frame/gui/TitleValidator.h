// Input for the titles of DICOM nodes.
#pragma once

#include <QRegularExpressionValidator>

// Other nodes read ASCII only, and take a backslash for the beginning of another title.
inline QValidator* MakeTitleValidator(QObject* parent)
{
    static const QRegularExpression title(QStringLiteral("[ -\\[\\]-~]{0,16}"));
    return new QRegularExpressionValidator(title, parent);
}
