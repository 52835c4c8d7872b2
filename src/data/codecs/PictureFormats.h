// The kinds of picture files, and of compressed frames.
#pragma once

#include "data/codecs/PictureFiles.h"
#include "interfaces/DataItem.h"

#include <span>

// A row of the table.
struct PictureFormat
{
    const char* name;       // as the user chooses it; empty: only frames of DICOM objects come so
    QStringList extensions; // ".jpg"
    // Reads a file as the pixel data of a new DICOM object. Null for formats that can't be imported.
    PictureContent (*read)(const QString& fileName);
    // Opens such files and frames as they are. Null for files that have to be imported.
    std::shared_ptr<IDataItem> (*makeItem)(const ItemSource& source) = nullptr; // may raise when it can't
    const char* serviceName = "";
    bool decodesFrames = false;
    QList<QByteArray> beginnings = {}; // when a file begins like this, the user hears why it can't be opened
};

// The rows stand in the order in which loaders ask for items. The factory of DICOM files comes behind them.
std::span<const PictureFormat> PictureFormats();
const PictureFormat* FindPictureFormat(const QString& fileName); // by its extension; null when unknown

void RegisterCodecFactories();
