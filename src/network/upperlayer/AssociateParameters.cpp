/*
 * Holds what this side tells about its own program, and searches the accepted contexts; the
 * pointers lead into that list and end when it changes.
 */
#include "network/upperlayer/AssociateParameters.h"

#include "foundation/dicom/DicomUID.h"

#include <algorithm>

const DicomImplementation kOwnImplementation = {
    QLatin1String(kUidRoot) + QStringLiteral("20030101.5.0.0.0"), QStringLiteral("KESTRIVODICOM3V5")};

const PresentationContext* TAssociateServiceParameters::GetAcceptedContextByID(std::uint8_t id) const
{
    const auto found = std::ranges::find(accepted, id, &PresentationContext::id);
    return found == accepted.end() ? nullptr : &*found;
}

const PresentationContext* TAssociateServiceParameters::FindAcceptedContext(
    const QString& abstractSyntax) const
{
    // Several contexts can share a class with different syntaxes; the first in the list wins.
    const auto found = std::ranges::find(accepted, abstractSyntax, &PresentationContext::abstractSyntax);
    return found == accepted.end() ? nullptr : &*found;
}
