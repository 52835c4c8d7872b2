#include "browser/query/StationPage.h"

#include "browser/BrowserTexts.h"
#include "browser/query/SearchFields.h"
#include "browser/sources/NodeSource.h"
#include "browser/stations/ServerListFormDB.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/config/ServersConfig.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "frame/config/viewer/ViewerInternalConfig.h"

#include <QCheckBox>
#include <QComboBox>
#include <QPushButton>
#include <QRadioButton>

namespace {

const QString kAllGroups = QStringLiteral("ALL");

}

TStationPage::TStationPage(IViewerWindow& window, TSearchFields& fields)
    : TSearchPage(window,
        {.caption = text::StudiesOfOtherStations,
            .id = BrowserID::Nodes,
            .columns = DatabaseColumns(),
            .mayDelete = false,
            .open = text::Retrieve,
            .stripHeight = &TViewerInternalConfig::PatListRemoteSMPPanelHeight},
        fields)
    , m_groups(MakePlaceChoice(text::StationGroupHint))
    , m_stations(MakePlaceChoice(text::StationHint))
{
    connect(m_groups, &QComboBox::activated, this, [this] {
        Guarded([this] {
            ServersConfig().LastQueryGroup = m_groups->currentData().toString();
            ServersConfig().SaveToDefaultFile();
            LoadStations();
        });
    });
    connect(m_stations, &QComboBox::activated, this, [this] {
        Guarded([this] {
            ServersConfig().LastQueryStation = m_stations->currentText();
            ServersConfig().SaveToDefaultFile();
            OpenStation();
        });
    });
    QPushButton* edit = MakePageButton(text::Stations, text::StationsHint);
    connect(edit, &QPushButton::clicked, this, [this] { Guarded([this] { EditStations(); }); });
    AddChoices({m_groups, m_stations, edit});

    auto* toViewer = new QRadioButton(Text(text::ToTheViewer));
    auto* toDatabase = new QRadioButton(Text(text::ToTheDatabase));
    toViewer->setChecked(true);
    Arrange({toViewer, toDatabase});
    connect(toDatabase, &QRadioButton::toggled, this, [this](bool isToDatabase) {
        GetList().SetUsualTarget(isToDatabase ? MoveTarget::Database : MoveTarget::Viewer);
        GetClosesLoaded().setEnabled(!isToDatabase);
    });
}

std::optional<SearchTarget> TStationPage::GetTarget() const
{
    return ViewerInternalConfig().ForceDelimiterInDICOMFind ? SearchTarget::NodeWithDelimiter
                                                            : SearchTarget::Node;
}

// A node is only searched when the user asks for it, and not for everybody since he has cleared the fields.
void TStationPage::Update()
{
    if (IsOutdated() && !MakeConditions(GetFields().Read().value(), *GetTarget()).empty())
        Search();
}

bool TStationPage::Prepare()
{
    OpenStation(); // the station's address may have been changed
    return m_node.has_value();
}

void TStationPage::LoadGroups()
{
    m_groups->clear();
    m_groups->addItem(Text(text::All), kAllGroups);
    for (const QString& group : GetGroupList())
        if (!group.isEmpty())
            m_groups->addItem(group, group);
    m_groups->setCurrentIndex(std::max(m_groups->findData(ServersConfig().LastQueryGroup.Get()), 0));
    LoadStations();
}

void TStationPage::LoadStations()
{
    m_stations->clear();
    const QString group = m_groups->currentData().toString();
    for (const TServerEntryDB& station : ::LoadStations())
        if (station.protocol == StationProtocol::Dicom && (group == kAllGroups || group == station.groupID))
            m_stations->addItem(station.description);
    const int last = m_stations->findText(ServersConfig().LastQueryStation);
    m_stations->setCurrentIndex(last >= 0 || m_stations->count() == 0 ? last : 0);
    OpenStation();
}

void TStationPage::OpenStation()
{
    const std::optional<TServerEntryDB> station =
        m_stations->currentIndex() < 0 ? std::nullopt : FindStation(m_stations->currentText());
    GetList().SetCaption(station ? station->description : Text(text::StudiesOfOtherStations));
    Q_EMIT StatusChanged(station ? QString() : Text(text::NoStationYet));
    std::optional<DicomNode> node;
    if (station)
        node = {DicomserviceConfig().ServerAeTitle, station->aeTitle, station->hostname,
            static_cast<std::uint16_t>(station->port)};
    if (m_node == node)
        return; // the same station as before: the rows found there stay
    m_node = node;
    ForgetSearch();
    GetList().SetSource(node ? std::make_shared<TDicomQRSource>(*node) : nullptr);
}

void TStationPage::EditStations()
{
    ShowStationList(window());
    LoadGroups();
}
