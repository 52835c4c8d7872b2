// The frames of DICOM files, and what other programs make of them.
#pragma once

#include "data/codecs/FrameCodec.h"
#include "data/codecs/FrameLayout.h"
#include "foundation/dicom/DicomObject.h"

#include <QProcess>
#include <QTemporaryDir>

#include <gtest/gtest.h>

// Every frame decoded, colour samples side by side. Raises when one can't be.
inline std::vector<PixelBlockPtr> DecodeFrames(const QString& fileName)
{
    TDicomObject object;
    object.LoadFromFile(fileName);
    PixelDescription layout = object.GetPixelDescription();
    const bool isPlanar = layout.samplesPerPixel == 3 && layout.planarConfiguration == 1;
    const FrameCodec codec = FindFrameCodec(object.GetTransferSyntax()).value();
    std::vector<PixelBlockPtr> frames;
    for (std::size_t i = 0; i < object.GetFrames().size(); ++i) {
        const QByteArray stream = object.ReadFrameBytes(static_cast<int>(i));
        const PixelBlockPtr pixels = DecodeFrame(codec, BytesOf(stream), layout);
        frames.push_back(isPlanar ? InterleavePlanes(*pixels, layout.BytesPerSample()) : pixels);
    }
    return frames;
}

inline bool HaveSamePixels(const std::vector<PixelBlockPtr>& a, const std::vector<PixelBlockPtr>& b)
{
    return std::ranges::equal(a, b, [](const PixelBlockPtr& x, const PixelBlockPtr& y) {
        return std::ranges::equal(x->Bytes(), y->Bytes());
    });
}

// What a program prints; fails the test when it ends with an error.
inline QString RunProgram(const QString& program, const QStringList& arguments, bool mayFail = false)
{
    QProcess process;
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.start(program, arguments);
    const bool ended = process.waitForFinished(60000) && process.exitStatus() == QProcess::NormalExit;
    const QString output = QString::fromLatin1(process.readAll());
    if (!ended || (process.exitCode() != 0 && !mayFail))
        ADD_FAILURE() << program.toStdString() << " failed: " << output.toStdString();
    return output;
}

// The frames as another program decodes them.
inline std::vector<PixelBlockPtr> DecodeElsewhere(const QString& fileName)
{
    const QTemporaryDir folder;
    const QString native = folder.filePath("native.dcm");
    RunProgram("gdcmconv", {"--raw", fileName, native});
    return DecodeFrames(native);
}
