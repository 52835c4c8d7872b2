// How the files of the image store are named. All images of a series share an eight-character stem that
// begins with "I"; the extension is the image's number in its series. Files lie in two nested folders named
// after the last two characters of the stem.
#pragma once

#include <QString>

enum class Companion : char
{
    ViewSettings = 'P',
    Measurements = 'M',
    Thumbnail = 'S' // below the thumbnail folder
};

// 1 gives "001", 26 "01A"; four digits from 4096 on.
inline QString InstanceFileExtension(int number)
{
    return QStringLiteral("%1").arg(number, 3, 16, QLatin1Char('0')).toUpper();
}

inline QString InstanceFileName(const QString& stem, int number)
{
    return stem + QLatin1Char('.') + InstanceFileExtension(number);
}

// Whether a file name, with or without extension, is one of an image of the store.
inline bool IsImageFileName(const QString& fileName)
{
    const qsizetype point = fileName.lastIndexOf(QLatin1Char('.'));
    return (point < 0 ? fileName.size() : point) == 8 && fileName.front().toUpper() == QLatin1Char('I');
}

// "I0001267.001" lies in "6/7/". Empty for what is too short to be such a name.
inline QString ImageSubFolder(const QString& fileName)
{
    if (fileName.size() < 8)
        return {};
    const QLatin1Char slash('/');
    return fileName.sliced(6, 1) + slash + fileName.sliced(7, 1) + slash;
}

// The name of the file that goes with an image: only the first letter differs.
inline QString CompanionFileName(const QString& imageName, Companion companion)
{
    return QLatin1Char(static_cast<char>(companion)) + imageName.mid(1);
}
