// The graphics of an image in its file.
#pragma once

#include "filters/measurements/Graphic.h"

#include <mutex>

class IDataReader;
class IDataWriter;

// Remembers which of them it has read or written. Others that the file holds stay there: those of unknown
// kinds, damaged ones, and what was drawn elsewhere meanwhile. Any thread.
class TGraphicsFile
{
public:
    std::vector<Graphic> Read(IDataReader& reader);
    void Write(IDataWriter& writer, const std::vector<Graphic>& graphics);

    // The size of a pixel that the user has entered, in the section that is chosen; 0: none.
    double ReadCalibration(IDataReader& reader);
    void WriteCalibration(IDataWriter& writer, double calibration);

private:
    void Remember(const std::vector<Graphic>& graphics);
    bool IsKnown(const Graphic& graphic) const;

    std::mutex m_mutex;
    std::vector<Graphic> m_known;
    bool m_knowsCalibration = false;
};
