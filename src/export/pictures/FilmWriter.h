// Films for other programs.
#pragma once

#include "foundation/texts/TextNumbers.h"

#include <QImage>
#include <QProcess>

#include <span>

struct FilmCodec
{
    text::Number name;
    const char* fourCC;    // by which settings and players know it
    const char* arguments; // for the program that encodes
};

// The first one leaves the pictures as they are.
std::span<const FilmCodec> FilmCodecs();
// The one that the settings name.
const FilmCodec& GetFilmCodec();

// An AVI file. The pictures go to another program, which writes beside the file's place. Used by one thread.
class TFilmWriter
{
public:
    // Raises when the program can't be started.
    TFilmWriter(const QString& fileName, QSize size, int framesPerSecond, const FilmCodec& codec);
    ~TFilmWriter(); // a film that isn't finished leaves nothing
    TFilmWriter(const TFilmWriter&) = delete;
    TFilmWriter& operator=(const TFilmWriter&) = delete;

    // Both raise when the film can't be written; a former file of that name stays then.
    void WriteFrame(const QImage& picture); // of the film's size
    void Finish();

private:
    void RaiseFailure();

    const QString m_fileName;
    const QSize m_size;
    const QString m_partFile;
    QProcess m_program;
};
