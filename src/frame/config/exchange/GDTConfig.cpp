/*
 * Gives the GDT settings their file and writes dates and times as the plain digits of GDT fields.
 */
#include "frame/config/exchange/GDTConfig.h"

#include "platform/DataFolder.h"

TGDTConfig::TGDTConfig()
    : TGDTConfig(kIntegrationIni)
{
}

TGDTConfig::TGDTConfig(QLatin1String dataFile)
    : TConfigBase(dataFile)
{
}

QString TGDTConfig::FormatGDTDate(const QDateTime& value)
{
    return value.toString(QStringLiteral("ddMMyyyy"));
}

QString TGDTConfig::FormatGDTTime(const QDateTime& value)
{
    // One second past midnight gives "000001". An invalid value isn't midnight, but toString()
    // leaves it empty as well.
    return value.time() == QTime(0, 0) ? QString() : value.toString(QStringLiteral("HHmmss"));
}

TGDTConfig& GDTConfig()
{
    return Config<TGDTConfig>();
}
