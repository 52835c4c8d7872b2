// A program of others that the tests talk to.
#pragma once

#include "network/DicomNode.h"
#include "support/TestFiles.h"

#include <QDir>
#include <QProcess>
#include <QTemporaryDir>

#include <future>
#include <thread>

// A program of tests/peers that gets a port, a folder for what it receives, and more. A thread of its own
// starts it, since the thread sanitizer no longer sees the locks of a thread that has started a process.
class TPeer
{
public:
    explicit TPeer(const QString& program, const QStringList& arguments = {}, int port = 0)
    {
        std::promise<std::uint16_t> promise;
        std::future<std::uint16_t> opened = promise.get_future();
        m_thread = std::jthread([&, program, arguments, port](const std::stop_token& stop) {
            QProcess node;
            node.start(QStringLiteral("node"),
                QStringList{SourceFile("tests/peers/" + program), QString::number(port), m_folder.path()}
                    + arguments);
            node.waitForReadyRead(20000);
            promise.set_value(node.readLine().trimmed().toUShort());
            while (!stop.stop_requested())
                node.waitForReadyRead(20);
            node.kill();
            node.waitForFinished();
        });
        m_node = {QStringLiteral("TESTS"), QStringLiteral("PEER"), QStringLiteral("127.0.0.1"), opened.get()};
    }
    const DicomNode& Node() const { return m_node; }
    QStringList Received() const { return QDir(m_folder.path()).entryList(QDir::Files); }
    QByteArray Read(const QString& name) const
    {
        QFile file(m_folder.filePath(name));
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }

private:
    QTemporaryDir m_folder;
    DicomNode m_node;
    std::jthread m_thread;
};

class TProvider : public TPeer
{
public:
    // More arguments make it an archive that can be searched.
    explicit TProvider(const QString& status, const QStringList& archive = {})
        : TPeer(QStringLiteral("provider.js"), QStringList(status) + archive)
    {
    }
};

#define REQUIRE_PROVIDER()                                                                                   \
    if (!QFile::exists(SourceFile("tests/peers/node_modules")))                                              \
    GTEST_SKIP() << "./test installs the node that this test talks to"
