/*
 * Asks where and how images are to be sent, and gives the answers through getters once Execute has
 * returned. The choice of a group fills the list of stations, and the choice of a station sets
 * compression and anonymization and whether they can be changed. Stations are matched by their
 * description, in the copy loaded at the start. Group and station are remembered in ServersConfig
 * for the next time; the export profile is shared state that a click changes at once.
 */
#include "browser/queue/SendConfirmDialog.h"

#include "browser/BrowserTexts.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/ButtonTexts.h"
#include "foundation/texts/Texts.h"
#include "frame/config/ServersConfig.h"
#include "routing/anonymous/Anonymizer.h"
#include "routing/queue/Compression.h"

#include <QButtonGroup>
#include <QComboBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>
#include <QStandardItemModel>
#include <QVBoxLayout>

namespace {

QComboBox* MakeChoice(const QStringList& items)
{
    auto* choice = new QComboBox;
    choice->addItems(items);
    return choice;
}

// The cast relies on the model that QComboBox makes for itself, so no other may be set on these
// boxes.
QStandardItem* ItemOf(QComboBox* choice, int index)
{
    return static_cast<QStandardItemModel*>(choice->model())->item(index);
}

// Chooses the item, or the first that can be chosen when it can't.
void Choose(QComboBox* choice, int index)
{
    // A disabled item is replaced by 0, then 1, and so on until one is enabled. With items 0 and 1
    // disabled and 2 enabled, index 1 becomes 0, 1 and then 2. If none is enabled the last one is
    // chosen, and ShowStation keeps the send button off. In an empty box no item is looked at.
    for (int i = 0; i < choice->count() && !ItemOf(choice, index)->isEnabled(); ++i)
        index = i;
    choice->setCurrentIndex(index);
}

// Chooses the item with that text, or else the second one.
void Choose(QComboBox* choice, const QString& text)
{
    const int found = choice->findText(text, Qt::MatchExactly | Qt::MatchCaseSensitive);
    // For groups the second item is the first real one after All. A single item gives 0 and an
    // empty box -1, which means no choice.
    Choose(choice, found >= 0 ? found : std::min(1, choice->count() - 1));
}

}

// Returns whether sending may go on. The user is asked only when names are to be left out and the
// pictures may show them; a no stops the sending, and a yes is noted in the protocol.
bool ConfirmLetters(JobProtocol& protocol, bool mayHaveLetters)
{
    if (!protocol.anonymize || !mayHaveLetters)
        return true;
    protocol.areLettersChecked = AskYesNo(Text(text::PicturesMayNamePatient));
    return protocol.areLettersChecked;
}

TSendConfirmDialog::TSendConfirmDialog(SendQuestion question, bool hasQueue, QWidget* parent)
    : QDialog(parent)
    , m_hasQueue(hasQueue)
    , m_anonymizerKey(NewAnonymizerKey())
    , m_stations(LoadStations())
{
    setWindowTitle(Text(text::SendImages));
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(16, 16, 16, 16);
    layout->setSpacing(16);
    layout->addLayout(MakeFields());
    QWidget* profiles = MakeProfiles();
    profiles->setVisible(question != SendQuestion::Studies);
    layout->addWidget(profiles);
    layout->addStretch();
    layout->addLayout(MakeButtons());
    // The fields must stay the first item of the layout, as they are found by that place. The
    // parent of the radio button is the widget that fills the row.
    static_cast<QFormLayout*>(layout->itemAt(0)->layout())
        ->setRowVisible(m_sendSelected->parentWidget(), question == SendQuestion::ChosenViews);
    setMinimumWidth(460);

    // Filled before the signals are connected, so ShowGroup doesn't run on a half-filled box.
    FillGroups();
    connect(m_group, &QComboBox::currentIndexChanged, this, &TSendConfirmDialog::ShowGroup);
    connect(m_station, &QComboBox::currentIndexChanged, this, &TSendConfirmDialog::ShowStation);
    Choose(m_group, ServersConfig().LastSendGroup);
    // Called directly too, because no signal comes when the remembered group is already the
    // current one. It must run before the station is chosen, as it fills that box.
    ShowGroup();
    Choose(m_station, ServersConfig().LastSendStation);
    ShowStation();
    m_send->setFocus();
}

QLayout* TSendConfirmDialog::MakeFields()
{
    m_group = MakeChoice({});
    m_station = MakeChoice({});
    m_station->setPlaceholderText(Text(text::NoStationsHint));
    // The order must match the values of JobPriority, since GetPriority casts the index.
    m_priority = MakeChoice({Text(text::Low), Text(text::Medium), Text(text::High)});
    m_priority->setCurrentIndex(1);
    m_compressionLabel = new QLabel(Text(text::Compression));
    m_compression = MakeChoice(CompressionTexts());
    m_anonymizationLabel = new QLabel(Text(text::Anonymise));
    m_anonymization = MakeChoice({Text(text::No), Text(text::Yes)});
    // The signal activated comes only from the user, so the changes that ShowStation makes to the
    // box don't count as his wish.
    connect(
        m_anonymization, &QComboBox::activated, this, [this](int choice) { m_staysAnonymous = choice == 1; });

    auto* images = new QWidget;
    m_sendSelected = new QRadioButton(Text(text::SelectedImages), images);
    m_sendAll = new QRadioButton(Text(text::AllOfSeries), images);
    // Also the answer when the row is hidden: SendSelectedOnly is then false.
    m_sendAll->setChecked(true);
    auto* row = new QHBoxLayout(images);
    row->setContentsMargins({});
    row->addWidget(m_sendSelected);
    row->addWidget(m_sendAll);
    row->addStretch();

    auto* fields = new QFormLayout;
    fields->setHorizontalSpacing(16);
    fields->setFieldGrowthPolicy(QFormLayout::AllNonFixedFieldsGrow);
    fields->addRow(Text(text::Group), m_group);
    fields->addRow(Text(text::Station), m_station);
    fields->addRow(Text(text::SendPriority), m_priority);
    fields->addRow(Text(text::ImageTiles), images);
    fields->addRow(m_compressionLabel, m_compression);
    fields->addRow(m_anonymizationLabel, m_anonymization);
    return fields;
}

QWidget* TSendConfirmDialog::MakeProfiles()
{
    auto* box = new QGroupBox(Text(text::ExportProfile));
    auto* layout = new QVBoxLayout(box);
    auto* choices = new QButtonGroup(box);
    auto& profiles = ExportProfiles().DicomPairA;
    // The ids are 1 and 2, as selected counts from 1 while the array starts at 0.
    for (int i = 0; i < 2; ++i) {
        auto* profile = new QRadioButton(profiles.profiles[i].name);
        profile->setToolTip(profiles.profiles[i].options.Describe());
        profile->setChecked(profiles.selected == i + 1);
        choices->addButton(profile, i + 1);
        layout->addWidget(profile);
    }
    // Writes to the shared profiles on the click, so the choice stays even when the dialog is
    // cancelled.
    connect(choices, &QButtonGroup::idClicked, this, [&profiles](int id) { profiles.selected = id; });
    return box;
}

QLayout* TSendConfirmDialog::MakeButtons()
{
    m_send = new QPushButton(Text(text::SendChosen));
    m_send->setDefault(true);
    auto* cancel = new QPushButton(Text(text::CancelQuestion));
    connect(m_send, &QPushButton::clicked, this, &QDialog::accept);
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    buttons->addWidget(m_send);
    buttons->addWidget(cancel);
    return buttons;
}

void TSendConfirmDialog::FillGroups()
{
    QStringList groups;
    // Stations without a group, or among the printers, add no entry here.
    for (const TServerEntryDB& station : m_stations)
        if (!station.groupID.isEmpty() && station.groupID != QLatin1String("Printers"))
            groups << station.groupID;
    groups.removeDuplicates();
    m_group->addItem(QStringLiteral("All"));
    m_group->addItems(groups);
}

void TSendConfirmDialog::ShowGroup()
{
    QStringList groups = {m_group->currentText()};
    // All means these two groups, servers first. Stations of another group appear only when that
    // group is chosen.
    if (m_group->currentIndex() == 0)
        groups = {QStringLiteral("Servers"), QStringLiteral("Workstations")};
    m_station->clear();
    for (const QString& group : groups) {
        for (const TServerEntryDB& station : m_stations) {
            if (station.groupID != group)
                continue;
            m_station->addItem(station.description);
            // Stations that can't be reached this way stay visible but greyed, and Choose passes
            // over them.
            ItemOf(m_station, m_station->count() - 1)->setEnabled(CanSendTo(station));
        }
    }
    Choose(m_station, 0);
    m_send->setFocus();
}

// Without a queue only stations with the plain DICOM protocol can be sent to.
bool TSendConfirmDialog::CanSendTo(const TServerEntryDB& station) const
{
    return m_hasQueue || station.protocol == StationProtocol::Dicom;
}

void TSendConfirmDialog::ShowStation()
{
    m_send->setFocus();
    const auto station =
        std::ranges::find(m_stations, m_station->currentText(), &TServerEntryDB::description);
    const bool isKnown = station != m_stations.end();
    // Checked again here, as a greyed station can be current when its group has no other.
    m_send->setEnabled(isKnown && CanSendTo(*station));
    if (!isKnown)
        return;
    // The stored number is kept within the list: with 4 entries a 7 becomes 3, the last.
    m_compression->setCurrentIndex(std::min(station->compression, m_compression->count() - 1));
    m_compression->setEnabled(station->compressionChoosable);
    m_compressionLabel->setEnabled(station->compressionChoosable);
    // Who has left the names out doesn't send them after all because he chooses another station.
    m_anonymization->setCurrentIndex(
        station->anonymization || (m_staysAnonymous && station->anonymizeChoosable));
    // Where it can't be chosen, the station's own setting holds. m_staysAnonymous isn't cleared by
    // that and counts again at the next station that leaves the choice.
    m_anonymization->setEnabled(station->anonymizeChoosable);
    m_anonymizationLabel->setEnabled(station->anonymizeChoosable);
}

void TSendConfirmDialog::ShowCounts(std::size_t selected, std::size_t all)
{
    m_sendSelected->setText(TextWithCount(text::SelectedImages, selected));
    m_sendAll->setText(TextWithCount(text::AllOfSeries, all));
}

bool TSendConfirmDialog::Execute()
{
    const bool isAccepted = exec() == Accepted;
    // Stored whether the user accepted or cancelled.
    ServersConfig().LastSendGroup = m_group->currentText();
    ServersConfig().LastSendStation = m_station->currentText();
    ServersConfig().SaveToDefaultFile();
    return isAccepted;
}

TServerEntryDB TSendConfirmDialog::GetStation() const
{
    // Looked up afresh by name, not in m_stations, so a station that is no longer found ends in
    // EAbort.
    const QString name = m_station->currentText();
    if (const auto station = FindStation(name))
        return *station;
    throw EAbort(QStringLiteral("Server '%1' not found in database.")
                     .arg(QString(name).replace(u'\'', QLatin1String("''"))));
}

JobPriority TSendConfirmDialog::GetPriority() const
{
    return static_cast<JobPriority>(m_priority->currentIndex());
}

// With no known station it isn't e-mail. Whether letters in the pictures were checked isn't
// settled here; ConfirmLetters adds that.
JobProtocol TSendConfirmDialog::GetProtocol() const
{
    const auto station =
        std::ranges::find(m_stations, m_station->currentText(), &TServerEntryDB::description);
    return {.isEmail = station != m_stations.end() && station->protocol == StationProtocol::DicomEmail,
        .compression = m_compression->currentIndex(),
        .anonymize = m_anonymization->currentIndex() == 1};
}

QString TSendConfirmDialog::GetAnonymizerKey() const
{
    // The key is made once per dialog, so repeated calls give the same one.
    return GetProtocol().anonymize ? m_anonymizerKey : QString();
}

bool TSendConfirmDialog::SendSelectedOnly() const
{
    return m_sendSelected->isChecked();
}

DicomExportOptions TSendConfirmDialog::GetExportOptions() const
{
    // A copy, so the change below doesn't reach the shared profile.
    DicomExportOptions options = ExportProfiles().DicomPairA.Selected().options;
    // Measurements are part of what is displayed.
    options.includeMeasurementsOverlay = options.includeStandardFilter;
    return options;
}
