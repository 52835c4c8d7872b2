// A program of others that the tests talk to.
#pragma once

#include "network/DicomNode.h"
#include "support/PeerProgram.h"
#include "support/TestFiles.h"

// The node of tests/peers.
class TProvider : public TPeerProgram
{
public:
    // More arguments make it an archive that can be searched.
    explicit TProvider(const QString& status, const QStringList& archive = {})
        : TPeerProgram(QStringLiteral("node"),
            QStringList{
                SourceFile("tests/peers/provider.js"), QStringLiteral("0"), QStringLiteral("FOLDER"), status}
                + archive)
    {
        m_node = {QStringLiteral("TESTS"), QStringLiteral("PEER"), QStringLiteral("127.0.0.1"), GetPort()};
    }
    const DicomNode& Node() const { return m_node; }

private:
    DicomNode m_node;
};

#define REQUIRE_PROVIDER()                                                                                   \
    if (!QFile::exists(SourceFile("tests/peers/node_modules")))                                              \
    GTEST_SKIP() << "./test installs the node that this test talks to"
