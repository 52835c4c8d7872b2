// How the series of a patient are hung: what a user has captured from the screen and keeps in a file.
#pragma once

#include <QDateTime>
#include <QString>

#include <cstdint>
#include <vector>

// The patient's studies from the newest on.
enum class TStudyRelationType : std::uint8_t
{
    None,
    Primary,
    Prior1,
    Prior2,
    Prior3
};
QString ToText(TStudyRelationType relation);
TStudyRelationType RelationFromText(const QString& text); // in any case; None for all others

// Which series one area shows. The first series of the study that meets everything given is taken.
struct TDisplaySet
{
    TStudyRelationType studyRelation = TStudyRelationType::None;
    QString seriesDescription = {}; // a pattern with "*" and "?"; empty: any
    QString seriesNumber = {};      // compared as text; empty: any
    int mammoView = 0;              // as IImageItem::GetMammoView says; 0: any

    bool IsEmpty() const { return *this == TDisplaySet(); } // the area stays empty
    // Whether it names a study, and says something of the series.
    bool IsValid() const;

    bool operator==(const TDisplaySet&) const = default;
};

struct THangingProtocolLayout
{
    QString section; // of the file; empty until it is saved, then its name for good
    QString name;
    int rows = 1;
    int columns = 1;
    bool requireRelatedStudy = false;                    // only for patients with a prior study
    std::vector<TDisplaySet> displaySets{TDisplaySet()}; // one for each area, row by row

    // Positions keep their place in the grid.
    void SetGrid(int newRows, int newColumns);

    bool operator==(const THangingProtocolLayout&) const = default;
};

struct THangingProtocol
{
    QString fileName; // without folder; empty until it is saved, then its name for good
    QString name;
    QString modality;         // "CT", "CT/PT"; empty: any
    QString studyDescription; // a pattern; empty: any
    bool orderLayoutsByQuality = false;
    std::vector<THangingProtocolLayout> layouts;
    QDateTime saved; // when its file was written last

    const THangingProtocolLayout* FindLayout(const QString& section) const; // null when it has gone
    bool SameStudyCriteria(const THangingProtocol& other) const
    {
        return modality == other.modality && studyDescription == other.studyDescription;
    }
};
