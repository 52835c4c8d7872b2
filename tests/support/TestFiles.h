// Files that tests read and write.
#pragma once

#include <QString>
#include <QStringList>
#include <QTemporaryDir>

// A real DICOM file below the samples folder ("various/emri_small.dcm"); empty when the folder isn't there.
QString SampleFile(const QString& name);
QStringList SampleFiles();
// The samples that pydicom can't read or reads otherwise: copies of its CT_small.dcm with one fault each,
// most of them in an added element (0008,1140).
QStringList FaultySampleFiles();

// A file or folder of the project itself ("resources/LANGUAGE.DAT").
QString SourceFile(const QString& name);

// The DICOM files that python3-pydicom brings.
QStringList PydicomFiles();
QString PydicomFile(const QString& name);

// What a Python program of the system's interpreter prints. Fails the running test when it ends with an
// error.
QByteArray RunPython(const QString& program, const QStringList& arguments = {});

// What an independent checker finds wrong with a DICOM file. It comes with dicom3tools.
QString DicomErrors(const QString& file);

// Ends the running test as skipped when the sample is missing.
#define REQUIRE_SAMPLE(path)                                                                                 \
    if ((path).isEmpty())                                                                                    \
    GTEST_SKIP() << "the folder of sample files is not there"
