#include "foundation/texts/ButtonTexts.h"

#include "foundation/services/PluginServices.h"
#include "foundation/texts/Texts.h"

namespace {

constexpr std::pair<const char*, text::Number> kButtons[] = {{"OK", text::OK},
    {"Cancel", text::CancelQuestion}, {"Yes", text::Yes}, {"No", text::No}, {"Close", text::Close}};

}

QString TButtonTexts::translate(const char* context, const char* sourceText, const char*, int) const
{
    // Each desktop asks in a context of its own, as "QPlatformTheme" or "QGnomeTheme".
    if (!QLatin1String(context).endsWith(QLatin1String("Theme")) || !FindService<ITranslation>())
        return {};
    const QString source = QString::fromUtf8(sourceText);
    const bool hasKey = source.startsWith(u'&'); // its first letter answers the question
    for (const auto& [name, number] : kButtons)
        if (source.mid(hasKey) == QLatin1String(name))
            return hasKey ? u'&' + Text(number) : Text(number);
    return {};
}
