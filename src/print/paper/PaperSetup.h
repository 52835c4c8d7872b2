// A printer of the operating system as the user has set it up.
#pragma once

#include <QByteArray>
#include <QPageLayout>

#include <map>
#include <optional>

struct TPaperSetup
{
    QString printer;
    QPageLayout layout{
        QPageSize(QPageSize::A4), QPageLayout::Portrait, QMarginsF(10, 10, 10, 10), QPageLayout::Millimeter};
    int copies = 1;
    std::map<QString, QString> options = {}; // of the print server, as "sides" or "print-color-mode"

    QByteArray ToText() const;
    static std::optional<TPaperSetup> FromText(const QByteArray& text);

    bool operator==(const TPaperSetup&) const = default;
};
