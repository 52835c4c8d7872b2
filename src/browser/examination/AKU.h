// The pre-purchase examination of a horse ("Ankaufsuntersuchung", AKU).
#pragma once

#include <memory>

class IViewItem;
class IViewerWindow;

// Gives the image to the examination program, and returns at once. What is found there is stored with the
// image when that program ends. One image at a time.
void ExportToAku(const std::shared_ptr<IViewItem>& view);
// At the start: when the workstation was killed during an examination, its findings come to their image as
// soon as the examination program has ended.
void ResumeExamination();

// Makes the report of all shown images of the patient, with what was found on them. It joins the study of the
// given one.
void CreateAkuWordReport(const IViewItem& active, IViewerWindow& window);
