// Filter settings of a view in small ini files, one section a filter.
#pragma once

#include "interfaces/ViewItem.h"

class TIniFile;

using FilterSettings = std::vector<std::shared_ptr<IFilterSetting>>;

// The settings that stay with an image, in filter order.
FilterSettings GetLastingSettings(const IViewItem& view);

// Those of the lasting settings that the user chose for the image, and neither the program nor a layout.
FilterSettings GetChosenSettings(const IViewItem& view);

// Measurements have a file of their own.
inline bool IsMeasurement(const IFilterSetting& setting)
{
    return setting.GetFilter().GetFilterID() == filterid::Measurements;
}

// Changes their sections in the file and leaves the others; makes missing folders. A file in which nothing is
// left goes. Raises when it can't be written: then it is as it was. With the SOP Instance UID of an image the
// file says whose it is, and what it held for another image goes.
void WriteSettings(const QString& fileName, const FilterSettings& settings, const QString& image = {});
// The same for a file that has been read.
void ChangeSettings(TIniFile& file, const FilterSettings& settings, const QString& image);
// What such a file would hold; empty when nothing is to be kept.
QByteArray SettingsText(const FilterSettings& settings);
// Whether the file says that it is another image's. Files of other programs don't say whose they are.
bool BelongsToAnother(const TIniFile& file, const QString& image);

// Gives the view a setting as the file has it; false when it has none. One that can't be read leaves the view
// as it was.
bool ReadSetting(TIniFile& file, IViewItem& view, const IFilterSetting& current);

// The whole state of a view under a name of the caller's choice, whatever the user wants to be kept. They
// raise for a null view, and for one without measurements. A missing file changes no filter setting, and
// leaves no measurement.
void SaveFilterSettingsFile(IViewItem* view, const QString& fileName);
void LoadFilterSettingsFile(IViewItem* view, const QString& fileName);
void SaveMeasurementsFile(IViewItem* view, const QString& fileName);
void LoadMeasurementsFile(IViewItem* view, const QString& fileName);
