// The film sizes of a printer.
#pragma once

#include <QString>
#include <QStringList>

#include <optional>

enum class FilmUnit
{
    Millimeter,
    Centimeter,
    Inch,
    Pixel
};

// One film size as a printer has it. New ones measure what their name says at 300 dots an inch, on all media.
struct TFilmSizeID
{
    TFilmSizeID() = default;
    explicit TFilmSizeID(const QString& id);

    QString id = QStringLiteral("8INX10IN");
    int width = 2400; // pixels
    int height = 3000;
    int resolution = 300;              // dots an inch
    QStringList media = MediumTypes(); // those that are allowed, first the usual one

    double GetWidth(FilmUnit unit) const;
    double GetHeight(FilmUnit unit) const;
    // The film size stays as it was unless all three numbers are positive. Too large ones are cut.
    void SetSize(double newHeight, double newWidth, int newResolution, FilmUnit unit);

    // Terms that DICOM doesn't know are ignored.
    void AllowMedium(const QString& medium, bool isAllowed);
    void SetUsualMedium(const QString& medium); // one of the allowed

    // "A4{2480x3508:300,PAPER}"
    QString ToText() const;
    // Nothing when its numbers can't be read.
    static std::optional<TFilmSizeID> FromText(const QString& text);

    static const QStringList& MediumTypes();
    static const QStringList& AllIDs();

    bool operator==(const TFilmSizeID&) const = default;
};
