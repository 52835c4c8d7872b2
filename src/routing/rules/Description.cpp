/*
 * Puts parameters into the "%s" places of a text and flattens the result into one line.
 */
#include "routing/rules/Description.h"

#include "foundation/texts/Texts.h"

#include <QStringList>

Description Describe(text::Number text, std::vector<DescriptionPart> parameters)
{
    const QStringList pieces = Text(text).split(QStringLiteral("%s"));
    Description description = {{pieces.first()}};
    // Two marks give three pieces, so parameter i - 1 belongs before piece i. A mark without a
    // parameter vanishes, and surplus parameters are dropped.
    for (qsizetype i = 1; i < pieces.size(); ++i) {
        if (i <= qsizetype(parameters.size()))
            description.push_back(std::move(parameters[i - 1]));
        description.push_back({pieces[i]});
    }
    return description;
}

QString ToText(const Description& description)
{
    QString text;
    for (const DescriptionPart& part : description)
        text += part.type == ParameterType::None ? part.text : u'"' + part.text + u'"';
    return text;
}
