// Olvendo, the program that a patient's computer starts from his disc.

#include "launcher/StartScreen.h"

#include <QApplication>

#include <filesystem>

int main(int argc, char* argv[])
{
    // A file manager starts it in the user's home.
    const auto disc = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    // The disc brings what the computer may lack.
    if (const auto program = disc / "program"; exists(program / "platforms")) {
        QCoreApplication::addLibraryPath(QString::fromStdString(program.string()));
        qputenv("QT_QPA_PLATFORM", "xcb");
        if (!std::filesystem::exists("/etc/fonts/fonts.conf"))
            qputenv("FONTCONFIG_FILE", (program / "fonts/fonts.conf").c_str()); // for the viewer too
    }
    QApplication application(argc, argv);
    QPalette palette(QColor(0xE6, 0xE6, 0xE6), Qt::white);
    QApplication::setPalette(palette);
    TStartScreen screen(QString::fromStdString(disc.string()));
    screen.show();
    return QApplication::exec();
}
