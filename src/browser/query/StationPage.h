// The studies of other DICOM nodes.
#pragma once

#include "browser/query/SearchPage.h"
#include "network/DicomNode.h"

class TStationPage : public TSearchPage
{
    Q_OBJECT
public:
    TStationPage(IViewerWindow& window, TSearchFields& fields);

    std::optional<SearchTarget> GetTarget() const override;
    void Open() override { LoadGroups(); }
    void Update() override;

private:
    bool Prepare() override;
    void LoadGroups();
    void LoadStations();
    void OpenStation();
    void EditStations();

    QComboBox* m_groups;
    QComboBox* m_stations;
    std::optional<DicomNode> m_node; // the station that is searched
};
