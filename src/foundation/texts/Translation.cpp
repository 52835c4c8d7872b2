#include "foundation/texts/Translation.h"

#include "foundation/files/TextFileWriter.h"
#include "foundation/texts/LanguageFile.h"
#include "platform/DataFolder.h"

#include <QFileInfo>

#include <atomic>

namespace {

std::atomic<bool> translationMode = false;

}

bool TTranslation::LoadLanguage(const QString& path)
{
    const std::lock_guard lock(m_mutex);
    if (!path.isEmpty() && path == m_path)
        return true;
    const QFileInfo file(path);
    if (!file.isFile() || file.fileName().compare(kLanguageFile, Qt::CaseInsensitive) != 0)
        return false;

    std::unordered_map<int, QString> texts;
    ReadLanguageFile(path, texts);
    // A file from an older installation has texts that we have worded anew since, often because they told
    // something else than their control does. Only what somebody wrote himself stays.
    ForEachText(QStringLiteral(":/texts/FormerTexts.txt"), [&](int number, const QString& former) {
        if (const auto found = texts.find(number); found != texts.end() && found->second == former)
            texts.erase(found);
    });
    // An older file also lacks new texts: better an English one than a number.
    ReadLanguageFile(kTemplateFolder + kLanguageFile, texts);
    m_texts = std::move(texts);
    m_path = path;
    return true;
}

QString TTranslation::Translate(int number) const
{
    {
        const std::lock_guard lock(m_mutex);
        if (const auto found = m_texts.find(number); found != m_texts.end())
            return translationMode ? u'~' + found->second : found->second;
    }
    const QString missing = u'#' + QString::number(number);
    if (translationMode)
        TTextFileWriter::AppendPlainLine(DataPath(QStringLiteral("Nicht übersetzte  Einträge.txt")), missing);
    return missing;
}

QString TTranslation::TranslateText(const QString& text) const
{
    const QStringView plain = QStringView(text).trimmed();
    return plain.startsWith(u'#') ? Translate(LeadingNumber(plain.mid(1))) : text;
}

void TTranslation::SetTranslationMode(bool on)
{
    translationMode = on;
}
