// Films for other programs.
#pragma once

#include "foundation/texts/TextNumbers.h"

#include <QImage>
#include <QProcess>

#include <span>

struct FilmCodec
{
    text::Number name;
    const char* fourCC;    // settings and players know the codec by this code
    const char* arguments; // these go to the program that encodes
};

// All codecs that can be chosen. The first one leaves the pictures as they are.
std::span<const FilmCodec> FilmCodecs();
// The codec that the settings name.
const FilmCodec& GetFilmCodec();

// Writes an AVI file. The pictures go to another program, which writes the film beside its place. Only one
// thread uses an object.
class TFilmWriter
{
public:
    // Raises when the program can't be started.
    TFilmWriter(const QString& fileName, QSize size, int framesPerSecond, const FilmCodec& codec);
    ~TFilmWriter(); // a film that isn't finished leaves nothing
    TFilmWriter(const TFilmWriter&) = delete;
    TFilmWriter& operator=(const TFilmWriter&) = delete;

    // Both raise when the film can't be written; a former file of that name stays then.
    void WriteFrame(const QImage& picture); // the picture must have the size of the film
    void Finish();

private:
    void RaiseFailure();

    const QString m_fileName;
    const QSize m_size;
    const QString m_partFile;
    QProcess m_program;
};
