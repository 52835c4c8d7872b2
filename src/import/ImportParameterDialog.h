#pragma once

class IDataItem;

// The user tells when a picture was made, and comments it. Both become part of it when it is stored
// (OverridesOf). False when the user cancels.
bool AskImportParameters(IDataItem& item);
