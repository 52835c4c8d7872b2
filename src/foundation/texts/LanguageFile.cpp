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

void ReadLanguageFile(const QString& path, std::unordered_map<int, QString>& texts)
{
    QFile file(path);
    if (!file.open(QFile::ReadOnly))
        throw EInOutError(QStringLiteral("Can't read the file %1: %2").arg(path, file.errorString()));

    while (!file.atEnd()) {
        const QString line = AnsiToText(file.readLine()).trimmed();
        const qsizetype blank = line.indexOf(u' ');
        const int number = LeadingNumber(QStringView(line).first(std::max<qsizetype>(blank, 0)));
        if (number != 0)
            texts.try_emplace(number, line.mid(blank + 1, kLongestText).trimmed());
    }
}
