// Transfer syntaxes and the encodings of data sets that they stand for.
#pragma once

#include <QString>

namespace syntax {
inline constexpr char ImplicitLittleEndian[] = "1.2.840.10008.1.2";
inline constexpr char ExplicitLittleEndian[] = "1.2.840.10008.1.2.1";
inline constexpr char DeflatedLittleEndian[] = "1.2.840.10008.1.2.1.99";
inline constexpr char ExplicitBigEndian[] = "1.2.840.10008.1.2.2";
}

enum class DicomEncoding : std::uint8_t
{
    ImplicitLittle,
    ExplicitLittle, // also of all compressed syntaxes
    ExplicitBig
};

inline DicomEncoding EncodingOf(const QString& transferSyntax)
{
    if (transferSyntax == QLatin1String(syntax::ImplicitLittleEndian))
        return DicomEncoding::ImplicitLittle;
    if (transferSyntax == QLatin1String(syntax::ExplicitBigEndian))
        return DicomEncoding::ExplicitBig;
    return DicomEncoding::ExplicitLittle;
}
