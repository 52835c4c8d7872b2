#pragma once

class IDataItem;

// Shows a report, document or video that was filed among images. All but reports open with the user's program
// for their kind; the copy that this needs goes afterwards. False for all that is no document.
bool OpenDocument(IDataItem& item);
