/*
 * Turns a set-up into JSON text and back, with paper and margins in millimetres. A text without a
 * usable paper size gives no set-up; other values that are absent fall back to defaults.
 */
#include "print/paper/PaperSetup.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>

QByteArray TPaperSetup::ToText() const
{
    // The page size doesn't follow the orientation, which is why that is stored separately: A4 in
    // landscape gives 210 and 297 with "landscape" true.
    const QSizeF size = layout.pageSize().size(QPageSize::Millimeter);
    const QMarginsF margins = layout.margins(QPageLayout::Millimeter);
    QJsonObject stored{{QStringLiteral("printer"), printer}, {QStringLiteral("copies"), copies},
        {QStringLiteral("landscape"), layout.orientation() == QPageLayout::Landscape},
        {QStringLiteral("paper"), QJsonArray{size.width(), size.height()}},
        {QStringLiteral("margins"),
            QJsonArray{margins.left(), margins.top(), margins.right(), margins.bottom()}}};
    QJsonObject storedOptions;
    for (const auto& [key, value] : options)
        storedOptions.insert(key, value);
    stored.insert(QStringLiteral("options"), storedOptions);
    return QJsonDocument(stored).toJson();
}

std::optional<TPaperSetup> TPaperSetup::FromText(const QByteArray& text)
{
    // Text that isn't JSON ends as an empty object, whose paper reads as 0 by 0 and is refused
    // below.
    const QJsonObject stored = QJsonDocument::fromJson(text).object();
    const QJsonArray paper = stored[QStringLiteral("paper")].toArray();
    const QSizeF size(paper[0].toDouble(), paper[1].toDouble());
    if (size.isEmpty())
        return {};

    const QJsonArray margins = stored[QStringLiteral("margins")].toArray();
    TPaperSetup setup;
    setup.printer = stored[QStringLiteral("printer")].toString();
    // A count that is absent, 0 or negative becomes one copy.
    setup.copies = std::max(1, stored[QStringLiteral("copies")].toInt());
    // The fuzzy match lets a size that is slightly off through rounding still count as the
    // standard paper.
    setup.layout = QPageLayout(QPageSize(size, QPageSize::Millimeter, {}, QPageSize::FuzzyMatch),
        stored[QStringLiteral("landscape")].toBool() ? QPageLayout::Landscape : QPageLayout::Portrait,
        QMarginsF(margins[0].toDouble(), margins[1].toDouble(), margins[2].toDouble(), margins[3].toDouble()),
        QPageLayout::Millimeter);
    const QJsonObject options = stored[QStringLiteral("options")].toObject();
    for (auto option = options.begin(); option != options.end(); ++option)
        setup.options[option.key()] = option.value().toString();
    return setup;
}
