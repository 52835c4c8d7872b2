/*
 * Reads the values of an exposure from an XML file and tests them against the check character
 * stored with them. The texts of all elements are collected by name first, then some are joined
 * for the check and some are handed out under DICOM tags. A check that fails raises nothing: it
 * only leaves isIntact false, and the caller must look at it.
 */
#include "acquisition/exposure/ExposureFile.h"

#include "platform/Exception.h"
#include "platform/ValueText.h"

#include <QFile>
#include <QHash>
#include <QStringEncoder>
#include <QXmlStreamReader>

namespace {

// The texts of the elements in "Gen50RFT", by their names.
QHash<QString, QString> ReadValues(QIODevice& file)
{
    QXmlStreamReader xml(&file);
    // Goes down one level, to the first child of that name, and skips its siblings with all they
    // contain. Null takes whatever element comes first, here the root.
    const auto enter = [&xml](const char* name) {
        while (xml.readNextStartElement()) {
            if (!name || xml.name() == QLatin1String(name))
                return;
            xml.skipCurrentElement();
        }
        throw EAbort(xml.hasError() ? xml.errorString()
                                    : QStringLiteral("Tag <%1> not found!").arg(QLatin1String(name)));
    };
    enter(nullptr);
    enter("Aufnahmedaten");
    enter("Gen50RFT");
    QHash<QString, QString> values;
    while (xml.readNextStartElement()) {
        const QString name = xml.name().toString();
        // If a name occurs twice, the later text replaces the earlier.
        values.insert(name, xml.readElementText(QXmlStreamReader::SkipChildElements));
    }
    if (xml.hasError())
        throw EAbort(xml.errorString());
    return values;
}

// Bytes from 128 up count from 0 again, so 0x81 gives 1. Results above 36 are brought back by the
// modulus of the caller.
int CheckValue(char character)
{
    if (character == '*')
        return 36;
    if (character >= '0' && character <= '9')
        return character - '0';
    if (character >= 'A' && character <= 'Z')
        return character - 'A' + 10;
    const auto byte = static_cast<unsigned char>(character);
    return byte >= 128 ? byte - 128 : 0;
}

}

char ExposureCheckCharacter(const QByteArray& text)
{
    constexpr char kAlphabet[] = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ*";
    constexpr int kModulus = 37;
    int sum = 0;
    for (const char character : text)
        sum = (sum + CheckValue(character)) * 2 % kModulus;
    // For "12" the sum goes from 2 to (2 + 2) * 2 = 8, and 38 - 8 = 30 picks "U". An empty text
    // gives "1".
    return kAlphabet[(kModulus + 1 - sum) % kModulus];
}

ExposureFile ReadExposureFile(const QString& path)
{
    QFile file(path);
    if (!file.open(QFile::ReadOnly))
        throw EAbort(file.errorString());
    const QHash<QString, QString> texts = ReadValues(file);

    // The order of the names is part of the check, as each step doubles the sum so far. A missing
    // element adds nothing.
    QString checked;
    for (const char* name : {"typ", "datum", "zeit", "kv", "mAs", "mGy_cm2", "ms", "ma"})
        checked += texts.value(QLatin1String(name));
    const QByteArray bytes = QStringEncoder("IBM850").encode(checked);

    constexpr double kInDecigray = 0.01; // as the image holds the product of dose and area
    // 250 in the file becomes 2.5. A text that is no number gives an empty value rather than 0.
    const auto product = FloatFromText(texts.value(QStringLiteral("mGy_cm2")).trimmed());
    return {.values = {{tag::KVP, texts.value(QStringLiteral("kv"))},
                {tag::ExposureTime, texts.value(QStringLiteral("ms"))},
                {tag::XRayTubeCurrent, texts.value(QStringLiteral("ma"))},
                {tag::Exposure, texts.value(QStringLiteral("mAs"))},
                {tag::ImageAndFluoroscopyAreaDoseProduct,
                    product ? FloatToText(*product * kInDecigray) : QString()}},
        .isIntact = texts.value(QStringLiteral("CS")) == QChar::fromLatin1(ExposureCheckCharacter(bytes))};
}
