// New DICOM identifiers.
#pragma once

#include <QString>
#include <QUuid>

// All UIDs that the program makes begin with it.
inline constexpr char kUidRoot[] = "1.3.6.1.4.1.77417.";

// A new UID, from a random number unless the caller has one.
QString NewDicomUID(const QUuid& uuid = QUuid::createUuid());
