// Shows a temporary document with the user's program for it, and deletes it after use.
#pragma once

#include <QElapsedTimer>
#include <QObject>

#include <chrono>

class TAppWatchAndDeleteFileAfter : public QObject
{
    Q_OBJECT
public:
    // Returns at once. False, and the file stays, when it is not fit to be opened (a program or script) or no
    // program is set for it. The file goes when the program ends; one that ends too soon has only handed it
    // on to a running one, and the file goes with the workstation. It stays when the workstation ends first.
    static bool Open(const QString& fileName, std::chrono::milliseconds tooSoon = std::chrono::seconds(5));

    ~TAppWatchAndDeleteFileAfter() override;

private:
    TAppWatchAndDeleteFileAfter(const QString& fileName, qint64 program, std::chrono::milliseconds tooSoon);
    void ProgramEnded();
    void DeleteFile();

    const QString m_fileName;
    const std::chrono::milliseconds m_tooSoon;
    QElapsedTimer m_runTime;
    int m_program; // a handle that becomes readable when the program ends
};
