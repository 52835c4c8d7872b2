// Documents that DICOM objects carry: how they are recognised outside of them, and how they look.
#pragma once

#include "foundation/dicom/Tag.h"

#include <QImage>

#include <span>

class TDataset;

struct DocumentKind
{
    const char* extension; // ".pdf"; its thumbnail has these letters
    const char* mimeType;
    const char* modality;
    QRgb colour;             // of its thumbnail
    char padding;            // fills a document up to an even length
    bool isReadOnly = false; // the user sees a copy, and what he writes into it would be lost
};

std::span<const DocumentKind> DocumentKinds();

// Null for a file that is no such document; the case of its extension is ignored.
const DocumentKind* FindDocumentKind(const QString& fileName);
// The kind that an object names; null for reports, and for kinds that no program is known for.
const DocumentKind* FindDocumentKind(const TDataset& object);

// The thumbnail of a document, video or report.
QImage GetDocumentPicture(const TDataset& object);

// The document or video of a DICOM file, byte for byte; empty when it has none. Raises when the file holds
// another object than the one with that SOP Instance UID.
QByteArray ReadDocument(const QString& dicomFile, const QString& uid = {});
