// A program of others that the tests talk to.
#pragma once

#include "network/DicomNode.h"
#include "support/PeerProgram.h"
#include "support/TestFiles.h"

// A node of tests/peers. Port 0 is a free one.
class TPeer : public TPeerProgram
{
public:
    explicit TPeer(const QString& program, const QStringList& arguments = {}, int port = 0)
        : TPeerProgram(QStringLiteral("node"),
            QStringList{SourceFile("tests/peers/" + program), QString::number(port), QStringLiteral("FOLDER")}
                + arguments)
    {
        m_node = {QStringLiteral("TESTS"), QStringLiteral("PEER"), QStringLiteral("127.0.0.1"), GetPort()};
    }
    const DicomNode& Node() const { return m_node; }

private:
    DicomNode m_node;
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
