/*
 * Shows the saved stations in a list and edits one at a time in the fields below. m_edited
 * switches between the two states: while it holds a station, the list is locked and the fields are
 * open; without it, the reverse. Add and Edit pass through BeginEdit, and Check then sets the
 * status line and the Save button from the input. Save reads the stations again, checks once more
 * and stores; EndEdit locks the fields. The lines of the list and m_stations share their order, so
 * a line number is an index into both.
 */
#include "browser/stations/ServerListFormDB.h"

#include "browser/BrowserTexts.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/ButtonTexts.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/AutoroutingConfig.h"
#include "frame/gui/TitleValidator.h"
#include "frame/gui/WindowSize.h"
#include "routing/queue/Compression.h"
#include "routing/rules/Action.h"
#include "routing/rules/DicomAddress.h"

#include <QCheckBox>
#include <QCloseEvent>
#include <QComboBox>
#include <QGridLayout>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QShortcut>
#include <QSignalBlocker>
#include <QSpinBox>
#include <QTreeWidget>
#include <QVBoxLayout>

namespace {

const QStringList kUsualGroups = {
    QStringLiteral("Servers"), QStringLiteral("Workstations"), QStringLiteral("Printers")};

QPushButton* MakeButton(QWidget* parent, text::Number text, text::Number toolTip)
{
    auto* button = new QPushButton(Text(text), parent);
    button->setToolTip(Text(toolTip));
    return button;
}

// Blanks at the ends go when the user leaves the field or presses Enter. Until then they are still
// in the text, so GetInput trims for itself.
QLineEdit* MakeField(int mostCharacters)
{
    auto* field = new QLineEdit;
    field->setMaxLength(mostCharacters);
    QObject::connect(
        field, &QLineEdit::editingFinished, field, [field] { field->setText(field->text().trimmed()); });
    return field;
}

QComboBox* MakeChoice(const QStringList& items)
{
    auto* choice = new QComboBox;
    choice->addItems(items);
    return choice;
}

// Chooses the first item for a place that isn't in the list.
void Choose(QComboBox* choice, int index)
{
    choice->setCurrentIndex(index < choice->count() ? std::max(index, 0) : 0);
}

// Answers the label.
QWidget* AddField(QGridLayout* grid, int row, int column, text::Number text, QWidget* field)
{
    // The label is returned so that it can be hidden together with its field, as
    // UpdateProtocolFields does.
    auto* label = new QLabel(Text(text));
    label->setBuddy(field);
    grid->addWidget(label, row, column);
    grid->addWidget(field, row, column + 1);
    return label;
}

// Rules know a station by its name: those wait from now on that name one which is renamed or deleted.
void TellOfRulesFor(const QString& name)
{
    // An added station has no former name, and a name that still finds a station leaves its rules
    // intact, so neither case needs a message.
    if (name.isEmpty() || FindStation(name))
        return;
    QStringList waiting;
    for (const RoutingRuleTexts& rule :
        AutoroutingConfig().FindSavedRules().value_or(AutoroutingConfig().Rules.Get()))
        if (rule.active && std::ranges::any_of(rule.actions, [&](const RoutingActionTexts& action) {
                // The name is extracted from the address and compared without regard to case, so a
                // rule that says ARCHIVE is found for a station Archive.
                const QString address = ReadAction(action.type, action.data).Get("DICOMAddress");
                return ExtractStationName(address).compare(name, Qt::CaseInsensitive) == 0;
            }))
            waiting << Text(text::RuleNamesNoStation).arg(rule.name, name);
    if (!waiting.isEmpty())
        ShowMessage(waiting.join(u'\n'), MessageKind::Warning);
}

}

TServerListFormDB::TServerListFormDB(QWidget* parent)
    : QDialog(parent)
{
    setWindowTitle(Text(text::StationsTab));
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(16, 16, 16, 16);
    layout->setSpacing(12);
    layout->addWidget(MakeList(), 1);
    layout->addWidget(MakeFields());
    layout->addLayout(MakeFooter());
    ResizeToTexts(*this, {820, 560});

    // EndEdit puts all widgets into the state without an edited station, so the list, the fields
    // and the footer must exist by now. Refresh then reads the stations and selects the first
    // line, if there is one.
    EndEdit();
    Refresh();
    m_list->setFocus();
}

QWidget* TServerListFormDB::MakeList()
{
    auto* panel = new QWidget(this);
    m_list = new QTreeWidget(panel);
    m_list->setHeaderLabels({Text(text::Description), Text(text::AETitle), Text(text::Host), Text(text::Port),
        Text(text::Group)});
    m_list->setRootIsDecorated(false);
    m_list->setAllColumnsShowFocus(true);
    m_list->header()->setSectionResizeMode(QHeaderView::Stretch);
    m_list->header()->setSectionResizeMode(3, QHeaderView::Fixed);
    m_list->header()->resizeSection(3, 64);
    m_add = MakeButton(panel, text::New, text::AddStationHint);
    m_edit = MakeButton(panel, text::Edit, text::ChangeStationHint);
    m_delete = MakeButton(panel, text::Delete, text::DeleteStationHint);

    // Turns a method into a slot whose exceptions go through Guarded; Delete and Save rethrow
    // theirs for that. The slot takes no arguments, so it fits clicked as well as
    // itemDoubleClicked.
    const auto run = [this](void (TServerListFormDB::*action)()) {
        return [this, action] { Guarded([&] { (this->*action)(); }); };
    };
    connect(m_list, &QTreeWidget::itemSelectionChanged, this, &TServerListFormDB::UpdateButtons);
    connect(m_list, &QTreeWidget::itemDoubleClicked, this, run(&TServerListFormDB::Edit));
    connect(m_add, &QPushButton::clicked, this, run(&TServerListFormDB::Add));
    connect(m_edit, &QPushButton::clicked, this, run(&TServerListFormDB::Edit));
    connect(m_delete, &QPushButton::clicked, this, run(&TServerListFormDB::Delete));
    // The keys work only while the list itself has the focus, so Delete still erases text in the
    // fields. They click the button instead of calling the method, and a click does nothing on a
    // disabled button.
    const std::pair<Qt::Key, QPushButton*> keys[] = {{Qt::Key_Insert, m_add}, {Qt::Key_Delete, m_delete}};
    for (const auto& [key, button] : keys)
        connect(new QShortcut(key, m_list, nullptr, nullptr, Qt::WidgetShortcut), &QShortcut::activated,
            button, &QPushButton::click);

    auto* buttons = new QHBoxLayout;
    buttons->addWidget(m_add);
    buttons->addWidget(m_edit);
    buttons->addWidget(m_delete);
    buttons->addStretch();
    auto* layout = new QVBoxLayout(panel);
    layout->setContentsMargins({});
    layout->addWidget(m_list);
    layout->addLayout(buttons);
    return panel;
}

QWidget* TServerListFormDB::MakeFields()
{
    m_description = MakeField(64);
    m_aeTitle = MakeField(16);
    m_aeTitle->setValidator(MakeTitleValidator(m_aeTitle));
    m_group = MakeChoice({});
    m_group->setEditable(true);
    m_group->lineEdit()->setMaxLength(64);
    m_protocol = MakeChoice({QStringLiteral("DICOM"), QStringLiteral("DICOM Email")});
    m_hostname = MakeField(64);
    m_port = new QSpinBox;
    m_port->setRange(0, 65535);
    m_email = MakeField(255);
    m_key = MakeField(255);
    m_encryption = MakeChoice({QStringLiteral("none"), QStringLiteral("PGP")});
    m_compression = MakeChoice(CompressionTexts());
    m_compressionChoosable = new QCheckBox(Text(text::CompressionChoosable));
    m_anonymization = MakeChoice({Text(text::No), Text(text::Yes)});
    m_anonymizeChoosable = new QCheckBox(Text(text::AnonymisingChoosable));

    m_fields = new QWidget(this);
    auto* grid = new QGridLayout(m_fields);
    grid->setContentsMargins({});
    grid->setColumnStretch(1, 3);
    grid->setColumnMinimumWidth(2, 16);
    grid->setColumnStretch(4, 2);
    AddField(grid, 0, 0, text::Description, m_description);
    AddField(grid, 1, 0, text::AETitle, m_aeTitle);
    AddField(grid, 2, 0, text::Group, m_group);
    AddField(grid, 3, 0, text::Protocol, m_protocol);
    // Fields that only one of the protocols needs take turns at the same place.
    m_dicomFields = {m_hostname, AddField(grid, 0, 3, text::Host, m_hostname), m_port,
        AddField(grid, 1, 3, text::Port, m_port)};
    // Host and e-mail share row 0, port and key row 1. Encryption has row 4 for itself, as rows 2
    // and 3 belong to both protocols.
    m_emailFields = {m_email, AddField(grid, 0, 3, text::EMailAddress, m_email), m_key,
        AddField(grid, 1, 3, text::Key, m_key), m_encryption,
        AddField(grid, 4, 3, text::Encryption, m_encryption)};
    AddField(grid, 2, 3, text::Compression, m_compression);
    grid->addWidget(m_compressionChoosable, 2, 5);
    AddField(grid, 3, 3, text::Anonymise, m_anonymization);
    grid->addWidget(m_anonymizeChoosable, 3, 5);

    // The signals are connected after the choices are filled: Check uses m_status and m_save,
    // which MakeFooter makes later.
    const auto check = [this] { Check(); };
    for (QLineEdit* field : {m_description, m_aeTitle, m_hostname, m_email, m_key})
        connect(field, &QLineEdit::textChanged, this, check);
    connect(m_encryption, &QComboBox::currentIndexChanged, this, check);
    // MakeField has connected its trimming first, and Qt calls slots in the order of connection,
    // so the text arrives here without blanks at its ends. Where NormalizeIPv4 gives no value, the
    // text stays as it is.
    connect(m_hostname, &QLineEdit::editingFinished, this,
        [this] { m_hostname->setText(NormalizeIPv4(m_hostname->text()).value_or(m_hostname->text())); });
    // textEdited comes from typing and not from setText, so ShowStation can fill in a key without
    // changing the stored encryption. Typing "ab" chooses PGP at index 1; clearing the field goes
    // back to none at 0.
    connect(m_key, &QLineEdit::textEdited, this, [this](const QString& key) { // who types a key wants it used
        m_encryption->setCurrentIndex(key.trimmed().isEmpty() ? 0 : 1);
    });
    connect(m_protocol, &QComboBox::currentIndexChanged, this, [this] {
        UpdateProtocolFields();
        Check();
    });

    return m_fields;
}

QLayout* TServerListFormDB::MakeFooter()
{
    m_status = new QLabel(this);
    m_save = MakeButton(this, text::Save, text::StoreStationHint);
    m_cancel = MakeButton(this, text::Cancel, text::CancelStationHint);
    connect(m_save, &QPushButton::clicked, this, [this] { Guarded([this] { Save(); }); });
    connect(m_cancel, &QPushButton::clicked, this, &TServerListFormDB::Cancel);

    auto* footer = new QHBoxLayout;
    footer->addWidget(m_status, 1);
    footer->addWidget(m_save);
    footer->addWidget(m_cancel);
    return footer;
}

void TServerListFormDB::Refresh(int selectedID)
{
    const int line = m_list->indexOfTopLevelItem(m_list->currentItem());
    m_stations = LoadStations();

    // While the list is rebuilt, its lines and m_stations don't match, so no selection signal may
    // reach UpdateButtons; it is called once at the end instead.
    const QSignalBlocker blocker(m_list);
    m_list->clear();
    int selected = std::clamp(line, 0, std::max<int>(m_stations.size(), 1) - 1);
    for (const TServerEntryDB& station : m_stations) {
        if (station.id == selectedID)
            selected = m_list->topLevelItemCount();
        const bool hasMail = station.protocol == StationProtocol::DicomEmail;
        new QTreeWidgetItem(m_list,
            {station.description, station.aeTitle, hasMail ? station.email : station.hostname,
                hasMail ? QString() : QString::number(station.port), station.groupID});
    }
    m_list->setCurrentItem(m_list->topLevelItem(selected));
    UpdateButtons();
}

// The pointer leads into m_stations and is void after the next Refresh, so callers copy what they
// need beyond it.
const TServerEntryDB* TServerListFormDB::GetSelected() const
{
    const int line = m_list->indexOfTopLevelItem(m_list->currentItem());
    return line < 0 ? nullptr : &m_stations[line];
}

void TServerListFormDB::Add()
{
    TServerEntryDB station;
    station.groupID = kUsualGroups.first();
    BeginEdit(station);
}

void TServerListFormDB::Edit()
{
    const TServerEntryDB* selected = GetSelected();
    if (!selected)
        return;
    const int id = selected->id;
    Refresh(id); // another workstation may have changed the station
    // Refresh falls back to another line when the station is gone, so the id is compared before
    // that line is opened by mistake.
    if (const TServerEntryDB* current = GetSelected(); current && current->id == id)
        BeginEdit(*current);
}

void TServerListFormDB::Delete()
{
    const TServerEntryDB* selected = GetSelected();
    if (!selected
        || !AskYesNo(Text(text::DeleteStation).arg(selected->description), Answer::No, windowTitle()))
        return;
    const QString name = selected->description;
    try {
        DeleteStation(*selected);
    } catch (const EStationGone&) {
        // The station was already gone, so the list is brought up to date before the exception
        // goes on.
        Refresh();
        throw;
    }
    Refresh();
    TellOfRulesFor(name);
}

void TServerListFormDB::Save()
{
    TServerEntryDB station = GetInput();
    Refresh(station.id); // another workstation may have taken the name
    // Check compares the input with the stations just read. On a problem the fields stay open,
    // with the reason in the status line.
    if (!Check())
        return;
    try {
        SaveStation(station, *m_edited);
    } catch (const EStationGone&) {
        // GetInput copies this id, so the next Save offers the input with -1, the id that it also
        // uses when no station is edited.
        m_edited->id = -1;
        throw;
    } catch (const EStationChanged&) {
        m_edited = *GetSelected(); // a second click on Save replaces the change that the user now knows of
        throw;
    }
    const QString formerName = m_edited->description;
    EndEdit();
    Refresh(station.id);
    m_list->setFocus();
    TellOfRulesFor(formerName);
}

void TServerListFormDB::Cancel()
{
    EndEdit();
    m_list->setFocus();
}

void TServerListFormDB::BeginEdit(const TServerEntryDB& station)
{
    // Set first, because filling the fields sends signals to Check, which needs to know that a
    // station is edited.
    m_edited = station;
    m_list->setEnabled(false);
    m_fields->setEnabled(true);
    ShowStation(station);
    // setText sends no signal when the text stays the same, so the signals alone wouldn't ensure a
    // check.
    Check();
    m_description->setFocus();
    m_description->selectAll();
}

void TServerListFormDB::EndEdit()
{
    // Emptied first, so that the signals from clearing the fields find no station edited and Check
    // reports no problem.
    m_edited.reset();
    ShowStation({});
    for (QComboBox* choice : {m_protocol, m_compression, m_anonymization})
        choice->setCurrentIndex(-1);
    m_status->clear();
    m_fields->setEnabled(false);
    m_list->setEnabled(true);
    UpdateButtons();
}

void TServerListFormDB::ShowStation(const TServerEntryDB& station)
{
    QStringList groups = kUsualGroups;
    for (const TServerEntryDB& other : m_stations)
        groups << other.groupID;
    groups.removeDuplicates();
    groups.removeAll(QString());
    m_group->clear();
    m_group->addItems(groups);
    m_group->setCurrentText(station.groupID);

    m_description->setText(station.description);
    m_aeTitle->setText(station.aeTitle);
    m_hostname->setText(station.hostname);
    m_port->setValue(station.port);
    m_email->setText(station.email);
    m_key->setText(station.pgpKey);
    Choose(m_protocol, static_cast<int>(station.protocol));
    Choose(m_encryption, m_encryption->findText(station.encryption));
    Choose(m_compression, station.compression);
    Choose(m_anonymization, station.anonymization);
    m_compressionChoosable->setChecked(station.compressionChoosable);
    m_anonymizeChoosable->setChecked(station.anonymizeChoosable);
    UpdateProtocolFields();
}

TServerEntryDB TServerListFormDB::GetInput() const
{
    TServerEntryDB station;
    station.id = m_edited ? m_edited->id : -1;
    station.description = m_description->text().trimmed();
    station.aeTitle = m_aeTitle->text().trimmed();
    station.hostname = CleanHostName(m_hostname->text());
    station.port = m_port->value();
    station.groupID = m_group->currentText().trimmed();
    // This cast and the one in ShowStation require that the items of m_protocol stand in the order
    // of StationProtocol.
    station.protocol = static_cast<StationProtocol>(m_protocol->currentIndex());
    station.email = m_email->text().trimmed();
    station.pgpKey = m_key->text().trimmed();
    station.encryption = m_encryption->currentText();
    station.compression = m_compression->currentIndex();
    station.compressionChoosable = m_compressionChoosable->isChecked();
    station.anonymization = m_anonymization->currentIndex() == 1;
    station.anonymizeChoosable = m_anonymizeChoosable->isChecked();
    return station;
}

bool TServerListFormDB::Check()
{
    // Without an edited station there is no problem and the result is true, yet Save stays
    // disabled.
    const QString problem = m_edited ? StationProblem(GetInput(), m_stations) : QString();
    m_status->setText(problem);
    UpdateButtons();
    m_save->setEnabled(m_edited && problem.isEmpty());
    return problem.isEmpty();
}

void TServerListFormDB::UpdateButtons()
{
    const bool isEditing = m_edited.has_value();
    m_add->setEnabled(!isEditing && m_stations.size() < kMostStations);
    m_edit->setEnabled(!isEditing && GetSelected());
    m_delete->setEnabled(!isEditing && GetSelected());
    m_cancel->setEnabled(isEditing);
    if (!isEditing)
        m_save->setEnabled(false);
    (isEditing ? m_save : m_edit)->setDefault(true); // what Enter does in the fields and in the list
}

void TServerListFormDB::UpdateProtocolFields()
{
    const bool isEmail = m_protocol->currentIndex() == static_cast<int>(StationProtocol::DicomEmail);
    // Label and field are in the same vector and so change together. The index -1 set by EndEdit
    // isn't e-mail and shows the DICOM fields.
    for (const auto& [fields, isShown] :
        {std::pair(&m_dicomFields, !isEmail), std::pair(&m_emailFields, isEmail)})
        for (QWidget* widget : *fields)
            widget->setVisible(isShown);
}

void TServerListFormDB::reject()
{
    if (m_edited)
        Cancel();
    else
        QDialog::reject();
}

void TServerListFormDB::closeEvent(QCloseEvent* event)
{
    // QDialog::closeEvent calls reject, which would only leave the fields while a station is
    // edited and keep the window open. Cancel ends the editing first, and the input is dropped
    // without a question.
    Cancel();
    QDialog::closeEvent(event);
}

void ShowStationList(QWidget* parent)
{
    TServerListFormDB(parent).exec();
}
