// A program of others that the tests talk to over a port.
#pragma once

#include <QDir>
#include <QProcess>
#include <QTemporaryDir>

#include <future>
#include <thread>

// It prints its port, and has a folder of its own for what it gets. A thread of its own starts it, since the
// thread sanitizer no longer sees the locks of a thread that has started a process.
class TPeerProgram
{
public:
    // The folder stands where the arguments say "FOLDER".
    TPeerProgram(const QString& program, QStringList arguments)
    {
        arguments.replaceInStrings(QStringLiteral("FOLDER"), m_folder.path());
        std::promise<std::uint16_t> port;
        std::future<std::uint16_t> opened = port.get_future();
        m_thread = std::jthread([program, arguments, &port](const std::stop_token& stop) {
            QProcess peer;
            peer.start(program, arguments);
            peer.waitForReadyRead(20000);
            port.set_value(peer.readLine().trimmed().toUShort());
            while (!stop.stop_requested())
                peer.waitForReadyRead(20);
            peer.kill();
            peer.waitForFinished();
        });
        m_port = opened.get();
    }

    std::uint16_t GetPort() const { return m_port; }
    QString GetFolder() const { return m_folder.path(); }
    QStringList Received() const { return QDir(m_folder.path()).entryList(QDir::Files); }
    QByteArray Read(const QString& name) const
    {
        QFile file(m_folder.filePath(name));
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }
    QByteArray Read(int number) const { return Read(QString::number(number)); }

private:
    QTemporaryDir m_folder;
    std::uint16_t m_port = 0;
    std::jthread m_thread;
};
