// The texts of the user interface in the user's language. In the sources they stand as "#" and a number.
#pragma once

#include "interfaces/RegisteredInterface.h"

#include <QStringList>

class QObject;

// Texts may be asked for from any thread.
class ITranslation : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{DE7B8FCE-8043-4F27-AE3C-D37FFEA956D4}";

    // Replaces the texts by those of a LANGUAGE.DAT. False, and the old texts stay, when there is no such
    // file.
    virtual bool LoadLanguage(const QString& path) = 0;
    virtual bool HasTexts() const = 0;

    // "#" and the number when there is no such text.
    virtual QString Translate(int number) const = 0;
    // The text of a "#number"; any other text unchanged.
    virtual QString TranslateText(const QString& text) const = 0;
    virtual QStringList TranslateStrings(const QStringList& texts) const = 0;

    // A window with all it holds: captions, hints, tabs, menus, table headers and the items of combo boxes.
    // It also gets the font that the settings name.
    virtual void TranslateComponentTree(QObject& component) const = 0;
};
