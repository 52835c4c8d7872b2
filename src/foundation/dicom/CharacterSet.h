// Texts of DICOM objects: bytes in the sets that Specific Character Set (0008,0005) names.
#pragma once

#include <QByteArray>
#include <QString>

#include <optional>

inline constexpr char kUtf8CharacterSet[] = "ISO_IR 192";

// True when the bytes are plain ASCII, which reads the same in every set.
bool IsPlainText(QByteArrayView bytes);

// Without a named set the bytes count as Windows-1252, as old programs wrote them. Bytes that have no meaning
// in the set become U+FFFD.
QString DecodeDicomText(QByteArrayView bytes, const QByteArray& characterSet);

// Nothing when a character has no place in the set.
std::optional<QByteArray> EncodeDicomText(QStringView text, const QByteArray& characterSet);
