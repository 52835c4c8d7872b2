// What is read once from the data set of an image.
#pragma once

#include <QString>

class TDataset;

// When images of one stored series are shown as series of their own.
struct SeriesSplitting
{
    bool singleUltrasound = false;
    bool singleAngiograms = false;
    bool singleFluoroscopy = false;
    bool keepMRLocalizers = false;   // with the other images of the series
    bool byXBoneEcho = false;        // series of that MR sequence are parted by echo
    bool byTemporalPosition = false; // series of MR images
};

// Whether each image of that modality is shown as a series of its own, as radiographs and mammograms always
// are.
bool IsShownAlone(const QString& modality, const SeriesSplitting& rules);

// The key of the displayed series: the Series Instance UID with what parts it from others of the same stored
// series.
QString GetSeriesKey(const TDataset& data, const SeriesSplitting& rules);

// 0 none, 1 left and 2 right cranio-caudal, 3 left and 4 right medio-lateral oblique.
int GetMammoView(const TDataset& data, bool isMultiFrame);
