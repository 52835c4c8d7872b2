// The labels of discs: what they can hold, and what the system shows of them when a disc is in the drive.
#pragma once

#include <QDate>
#include <QString>

inline constexpr int kLongestDiscLabel = 32;

// A name as a part of a label. Discs hold only letters of ASCII. A name that loses something ends in a sum of
// it, so that names which differ give labels which differ.
QString DiscLabelPart(const QString& name, qsizetype length);
// A date as the user reads it or, where he has other digits, "2026-12-26".
QString DiscLabelDate(QDate date);

// Whether a disc that the system shows under that name may have the label. Earlier labels had other letters,
// too: of those the system shows only the beginning, which several discs may share.
bool MayHaveLabel(const QString& shown, const QString& label);
