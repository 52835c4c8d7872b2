/*
 * Declares when and how the lines of other series are drawn on an image: the mode, the colours,
 * the labels and the shadow. The values live in one section, to which Migrate brings the entries
 * of an older one.
 */
#pragma once

#include "frame/config/ConfigBase.h"

enum class ScoutLines
{
    InAllSeries = 0,
    InFirstSeries = 1, // of a study
    Custom = 2,        // treated like InAllSeries
    None = 3
};

// Lines that show where the slices of other series cut an image.
class TScoutConfig : public TConfigBase
{
public:
    TScoutConfig();

    // Migrate copies the keys under the names that they had, so a key that is renamed here no
    // longer finds its older entry.
    ConfigValue<ScoutLines> ScoutMode{this, "Scoutlines", "ScoutMode", ScoutLines::InFirstSeries};
    ConfigValue<bool> OnlySlicesOfFocusedSerie{this, "Scoutlines", "OnlySlicesOfFocusedSerie", false};
    ConfigValue<QColor> LineColor{this, "Scoutlines", "Line.Color", Qt::blue};
    ConfigValue<QColor> FocusedLineColor{
        this, "Scoutlines", "FocusedLine.Color", Qt::red}; // of the focused image
    ConfigValue<QColor> PrintLineColor{this, "Scoutlines", "PrintLine.Color", Qt::white};
    ConfigValue<QColor> LineLabelColor{this, "Scoutlines", "LineLabel.Color", Qt::red};
    ConfigValue<bool> ShowImageNo{this, "Scoutlines", "ShowImageNo", true};
    ConfigValue<bool> ShowSeriesNo{this, "Scoutlines", "ShowSeriesNo", false};
    ConfigValue<bool> DrawShadow{this, "Scoutlines", "DrawShadow", true};

protected:
    // Has to run before the values above are read, since they name the new section only.
    void Migrate(IDataReader& reader, IDataWriter& writer) override;
};

TScoutConfig& ScoutConfig();
