// Other programs that show stored series.
#pragma once

#include <QString>
#include <QStringList>

struct ProgramCall
{
    QString program;
    QStringList arguments;
};

// "%f" in the command line stands for the image, once. The line is split before the name comes in, so that a
// name can't change what the program does.
ProgramCall MakePlanningCall(const QString& program, const QString& commandLine, const QString& imageFile);
// Renders volumes; the number of our window follows the images.
ProgramCall MakeRendererCall(const QString& program, const QStringList& imageFiles, quint64 window);
ProgramCall MakeExternalCall(const QString& program, const QStringList& imageFiles);

// Where the installation has put the volume renderer; empty when it has none.
QString FindVolumeRenderer();
// Starts the program in its own folder, and doesn't wait for its end. Raises with the text as the reason when
// the program isn't there.
void StartProgram(const ProgramCall& call, const QString& missing);
