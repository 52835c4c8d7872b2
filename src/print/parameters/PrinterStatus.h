#pragma once

#include <QString>

// What a film printer says of itself.
struct PrinterStatus
{
    QString status = QStringLiteral("???");
    QString info = QStringLiteral("???");

    bool operator==(const PrinterStatus&) const = default;
};

// What a film printer means by a term of its Printer Status Info or Execution Status Info; "UNKNOWN" for a
// term that isn't defined.
QString ExplainPrinterStatus(const QString& term);
