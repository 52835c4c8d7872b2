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
    bool byXBoneEcho = false;        // MR of that sequence, by echo
    bool byTemporalPosition = false; // MR
};

// Of such images each one is a displayed series. Radiographs and mammograms always are.
bool IsShownAlone(const QString& modality, const SeriesSplitting& rules);

// The key of the displayed series: the Series Instance UID with what parts it from others of the same stored
// series.
QString GetSeriesKey(const TDataset& data, const SeriesSplitting& rules);

// 0 none, 1 left and 2 right cranio-caudal, 3 left and 4 right medio-lateral oblique.
int GetMammoView(const TDataset& data, bool isMultiFrame);
