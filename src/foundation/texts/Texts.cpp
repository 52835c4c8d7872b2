#include "foundation/texts/Texts.h"

#include "foundation/services/PluginServices.h"

std::shared_ptr<ITranslation> GetTranslation()
{
    return RequireService<ITranslation>("ITranslation");
}

QString Translated(const QString& text)
{
    const auto translation = FindService<ITranslation>();
    return translation ? translation->TranslateText(text) : text;
}

void TranslateWindow(QObject& window)
{
    if (const auto translation = FindService<ITranslation>())
        translation->TranslateComponentTree(window);
}
