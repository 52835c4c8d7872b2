// The texts of the user interface in the user's language. Sources name them: Text(text::Search), see
// foundation/texts/Texts.h. Files of settings and layouts hold them as "#" and a number.
#pragma once

#include "interfaces/RegisteredInterface.h"

#include <QString>

// Texts may be asked for from any thread.
class ITranslation : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{DE7B8FCE-8043-4F27-AE3C-D37FFEA956D4}";

    // Replaces the texts by those of a LANGUAGE.DAT. False, and the old texts stay, when there is no such
    // file.
    virtual bool LoadLanguage(const QString& path) = 0;

    // "#" and the number when there is no such text.
    virtual QString Translate(int number) const = 0;
    // The text of a "#number"; any other text unchanged.
    virtual QString TranslateText(const QString& text) const = 0;
};
