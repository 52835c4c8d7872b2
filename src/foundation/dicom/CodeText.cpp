/*
 * Folds accented letters to plain capitals and turns each run of other characters into one blank.
 */
#include "foundation/dicom/CodeText.h"

#include <QRegularExpression>

QString CodeOf(const QString& text)
{
    constexpr qsizetype kLongest = 16;
    static const QRegularExpression others(QStringLiteral("[^A-Z0-9_]+"));
    QString plain = text.toUpper().normalized(QString::NormalizationForm_KD);
    plain.removeIf([](QChar c) { return c.isMark(); });
    // The second trim removes a blank left where the cut at 16 fell.
    return plain.replace(others, QStringLiteral(" ")).trimmed().left(kLongest).trimmed();
}
