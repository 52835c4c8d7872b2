#pragma once

class IDataItem;
class QWidget;

// Shows a report, document or video that was filed among images. All but reports open with the user's program
// for their kind; the copy that this needs goes afterwards. False for all that is no document. The owner is
// that of a report's window.
bool OpenDocument(IDataItem& item, QWidget* owner = nullptr);
