// Reads LANGUAGE.DAT and puts its texts where their numbers stand.
#pragma once

#include "interfaces/Translation.h"

#include <mutex>
#include <unordered_map>

class TTranslation final : public ITranslation
{
public:
    QString GetServiceName() const override { return QStringLiteral("Translation Service"); }

    bool LoadLanguage(const QString& path) override;
    QString Translate(int number) const override;
    QString TranslateText(const QString& text) const override;

    // For those who write the texts: found ones are marked with "~", and numbers without a text are listed in
    // a file of the data folder.
    static void SetTranslationMode(bool on);

private:
    mutable std::mutex m_mutex;
    QString m_path;
    std::unordered_map<int, QString> m_texts;
};
