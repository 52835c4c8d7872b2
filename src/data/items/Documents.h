// Documents that DICOM objects carry, and how they are recognised outside of them.
#pragma once

#include "foundation/dicom/Tag.h"

#include <QByteArray>
#include <QString>

class TDataset;

struct DocumentKind
{
    const char* extension; // ".pdf"
    const char* mimeType;
    const char* modality;
    char padding;            // fills a document up to an even length
    bool isReadOnly = false; // what the user writes into a copy would go with it
};

// Null for a file that is no such document; the case of its extension is ignored.
const DocumentKind* FindDocumentKind(const QString& fileName);
// The kind that an object names; null for reports, and for kinds that no program is known for.
const DocumentKind* FindDocumentKind(const TDataset& object);

// The document or video of a DICOM file, byte for byte; empty when it has none. Raises when the file holds
// another object than the one with that SOP Instance UID.
QByteArray ReadDocument(const QString& dicomFile, const QString& uid = {});
