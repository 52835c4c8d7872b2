/*
 * Asks for the translation service anew on each call and falls back to the number or the unchanged
 * text when there is none. The font name doesn't pass through the service: it is read from the
 * display ini file, with a default that survives a failure.
 */
#include "foundation/texts/Texts.h"

#include "foundation/ini/Serializer.h"
#include "foundation/services/PluginServices.h"
#include "platform/DataFolder.h"
#include "platform/Exception.h"

QString Text(text::Number number)
{
    if (number == text::None)
        return {};
    const auto translation = FindService<ITranslation>();
    // Without a service, number 1034 becomes "#1034".
    return translation ? translation->Translate(number) : u'#' + QString::number(number);
}

QString TextWithCount(text::Number number, std::size_t count)
{
    return QStringLiteral("%1 (%2)").arg(Text(number)).arg(count);
}

QString Translated(const QString& text)
{
    const auto translation = FindService<ITranslation>();
    return translation ? translation->TranslateText(text) : text;
}

// Missing keys are written, so that whoever wants to change them finds them. "Charset" has no meaning here.
QString ConfiguredFontName()
{
    QString fontName = QStringLiteral("Arial");
    try {
        TDataSerializer serializer(DataPath(kDisplayIni), QStringLiteral("Application"));
        const QString fontKey = QStringLiteral("FontName");
        const QString charsetKey = QStringLiteral("Charset");
        WritePass pass(serializer.GetWriter());
        const ReadPass reading(serializer.GetReader());
        const IDataReader& reader = serializer.GetReader();
        // A missing key gives back the default passed in, so fontName is already what is written
        // below.
        fontName = reader.ReadString(fontKey, fontName);
        if (!reader.ValueExists(charsetKey))
            serializer.GetWriter().WriteInteger(charsetKey, 1);
        if (!reader.ValueExists(fontKey))
            serializer.GetWriter().WriteString(fontKey, fontName);
        // If only the writing fails, fontName already holds what was read, and that is returned.
        pass.Commit();
    } catch (const Exception&) {
        // The window is shown with the default.
    }
    return fontName;
}
