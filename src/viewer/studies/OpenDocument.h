#pragma once

class IDataItem;

// Shows a document or video that was filed among images, with the user's program for its kind; the copy that
// this needs goes afterwards. False for all that is no document.
bool OpenDocument(IDataItem& item);
