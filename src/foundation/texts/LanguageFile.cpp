/*
 * Reads a whole file, splits it into lines and hands each numbered text to a callback.
 * ReadLanguageFile uses that to fill a map in which entries already there win, so the order in
 * which files are read decides between them.
 */
#include "foundation/texts/LanguageFile.h"

#include "platform/AnsiText.h"
#include "platform/Exception.h"
#include "platform/ValueText.h"

#include <QFile>

namespace {
constexpr qsizetype kLongestText = 255;
}

int LeadingNumber(QStringView text)
{
    // The longest beginning that is a number; texts are short.
    for (qsizetype length = std::min<qsizetype>(text.size(), 12); length > 0; --length)
        if (const auto number = IntegerFromText(text.first(length)))
            return *number;
    return 0;
}

void ForEachText(const QString& path, const std::function<void(int number, const QString& text)>& take)
{
    QFile file(path);
    if (!file.open(QFile::ReadOnly))
        throw EInOutError(QStringLiteral("Can't read the file %1: %2").arg(path, file.errorString()));

    for (const QString& text : DecodeText(file.readAll()).split(u'\n')) {
        // Trimming also removes a carriage return at the end, and the blank after a number without
        // text.
        const QString line = text.trimmed();
        const qsizetype blank = line.indexOf(u' ');
        // Without a blank the index is -1 and the number part empty, which gives 0 and skips the
        // line. So 0 can't serve as a text's number.
        const int number = LeadingNumber(QStringView(line).first(std::max<qsizetype>(blank, 0)));
        if (number != 0)
            take(number, line.mid(blank + 1, kLongestText).trimmed());
    }
}

void ReadLanguageFile(const QString& path, std::unordered_map<int, QString>& texts)
{
    ForEachText(path, [&](int number, const QString& text) { texts.try_emplace(number, text); });
}
