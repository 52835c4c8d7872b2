#include "frame/config/exchange/GDTConfig.h"

QString TGDTConfig::FormatGDTDate(const QDateTime& value)
{
    return value.toString(QStringLiteral("ddMMyyyy"));
}

QString TGDTConfig::FormatGDTTime(const QDateTime& value)
{
    return value.time() == QTime(0, 0) ? QString() : value.toString(QStringLiteral("HHmmss"));
}
