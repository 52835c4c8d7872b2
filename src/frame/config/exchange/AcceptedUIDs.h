// Lists of the storage classes and transfer syntaxes that are accepted from the network. In the file a UID is
// a key of the list's section:
//
//     1.2.840.10008.1.2.4.50=Enabled, "JPEG Baseline (Process 1)",3
#pragma once

#include "frame/config/ConfigValue.h"

#include <span>
#include <vector>

struct AcceptedUID
{
    QString uid;
    bool enabled = true;
    QString description = {};
    int priority = 0; // 1 comes first, 10 last; 0 for none

    bool operator==(const AcceptedUID&) const = default;
};
using AcceptedUIDs = std::vector<AcceptedUID>;

struct KnownUID
{
    const char* uid;
    const char* description;
    bool isStandard = true; // stays in the list when it is disabled
};

std::span<const KnownUID> KnownStorageClasses();
std::span<const KnownUID> KnownTransferSyntaxes();

AcceptedUIDs StandardUIDs(std::span<const KnownUID> known);
// Adds or changes the entry. A disabled one that isn't standard goes. Known UIDs keep their description.
void SetAcceptedUID(AcceptedUIDs& list, std::span<const KnownUID> known, AcceptedUID entry);

// The rules of a value that holds such a list.
ConfigRules<AcceptedUIDs> AcceptedUIDRules(const char* notice, std::span<const KnownUID> known);
