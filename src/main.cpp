/*
 * Prints the program's name, version and build and returns 0 without an event loop.
 */
#include "platform/Version.h"

#include <QApplication>
#include <QTextStream>

int main(int argc, char* argv[])
{
    const QApplication application(argc, argv);
    QTextStream(stdout) << "Korvu Diagnostic Workstation " << kProgramVersion << " Build " << kProgramBuild << "\n";
    return 0;
}
