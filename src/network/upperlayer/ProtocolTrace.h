// The readable transcript of an association. Characters 13 to 19 (hexadecimal) draw its boxes.
#pragma once

#include "network/upperlayer/Pdu.h"

class QIODevice;
class TDataset;

QString TraceTitle(const QString& title);
// Draws a box around the lines.
QStringList TraceBox(const QString& title, const QStringList& lines);

QStringList DescribeAssociate(const AssociatePDU& pdu);

// The first bytes as numbers and characters, 32 a line.
QStringList DumpBytes(QByteArrayView bytes);
// Each element with its tag, length, name and value, sequences with what is in them.
QStringList ListElements(const TDataset& dataset);
// A small data set in full, the start of a large one. The device stays where it is.
QStringList DumpDataset(QIODevice& stream, const QString& transferSyntax);
