/*
 * Small dialogs that each edit one value of a routing rule: the join, a tag, a text, an address, a
 * time, a folder or a database. The static Edit functions share one course: they build a dialog on
 * the stack, fill it from the stored value, hand over the widgets with SetContent and, where input
 * can be incomplete, a test with SetCondition, and then wait in Execute. The value of the caller
 * is written only after OK, and then they return true, even if the user changed nothing.
 * EditCondition and EditAction choose the editor by the type of the parameter.
 */
#include "browser/rules/RuleValueDialog.h"

#include "browser/BrowserTexts.h"
#include "browser/stations/ServerListFormDB.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/config/ConfigPaths.h"
#include "frame/config/folders/DatabaseName.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/pages/Editor.h"
#include "platform/HostName.h"
#include "routing/rules/DicomAddress.h"
#include "routing/rules/RoutingTags.h"

#include <QComboBox>
#include <QDialogButtonBox>
#include <QFileInfo>
#include <QFormLayout>
#include <QGuiApplication>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QSpinBox>

namespace {

constexpr int kDicomPort = 104;
// The editors read and write the parameters of an action under these names.
constexpr char kAddress[] = "DICOMAddress";
constexpr char kDirectory[] = "Directory";
constexpr char kSubFolder[] = "SubFolder";
constexpr char kDatabase[] = "Database";

// Fills a list. A stored name that isn't in it stands there too, in red; nothing stored chooses nothing.
void FillWith(QComboBox& box, const QStringList& names, const QString& stored)
{
    // The box may be filled already, since EditAddress fills its list again after the stations
    // were maintained.
    box.clear();
    box.addItems(names);
    if (!stored.isEmpty() && !names.contains(stored)) {
        box.addItem(stored);
        box.setItemData(box.count() - 1, QColor(Qt::red), Qt::ForegroundRole);
    }
    // Qt chooses the first item by itself when an empty box gets items, so -1 must be set where
    // nothing is stored. Otherwise the first name would look like the user's choice.
    box.setCurrentIndex(stored.isEmpty() ? -1 : box.findText(stored));
}

// The box itself shows its current name in the palette's colour.
void ShowMissing(QComboBox& box)
{
    // Only the item that FillWith added for a missing name has a colour. Starting from the
    // application's palette takes the red away again when another name is chosen.
    const QVariant color = box.currentData(Qt::ForegroundRole);
    QPalette palette = QGuiApplication::palette();
    if (color.isValid())
        for (const QPalette::ColorRole role : {QPalette::Text, QPalette::ButtonText})
            palette.setColor(role, color.value<QColor>());
    box.setPalette(palette);
}

QLineEdit* MakeLine(const QString& text, int maxLength)
{
    auto* line = new QLineEdit(text);
    line->setMaxLength(maxLength);
    line->setMinimumWidth(line->fontMetrics().averageCharWidth() * 40);
    return line;
}

// A database in a file of this machine can be looked for; others answer when they are needed.
bool IsThere(const TDatabaseItem& database)
{
    const DatabaseName name = ParseDatabaseName(database.databaseFilepath);
    return !name.IsEmbedded() || QFileInfo(name.path).isFile();
}

}

TRuleValueDialog::TRuleValueDialog(text::Number title, QWidget* parent)
    : QDialog(parent)
    , m_layout(new QVBoxLayout(this))
{
    setWindowTitle(Text(title));
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    m_ok = buttons->button(QDialogButtonBox::Ok);
    m_ok->setText(Text(text::OK));
    buttons->button(QDialogButtonBox::Cancel)->setText(Text(text::CancelQuestion));
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    m_layout->setContentsMargins(16, 16, 16, 16);
    m_layout->setSpacing(16);
    m_layout->addWidget(buttons);
}

// The dialog takes ownership, and the content goes above the buttons. The focus passes on to the
// content's focus proxy, so callers set that first.
void TRuleValueDialog::SetContent(QWidget* content)
{
    m_layout->insertWidget(0, content);
    content->setFocus();
}

// Tests at once, so that OK is right before the first input. Later changes count only when the
// caller connects them to Check.
void TRuleValueDialog::SetCondition(std::function<bool()> isComplete)
{
    m_isComplete = std::move(isComplete);
    Check();
}

// Without a condition OK is always enabled.
void TRuleValueDialog::Check()
{
    m_ok->setEnabled(!m_isComplete || m_isComplete());
}

// Returns when the dialog is closed. Its widgets live on until the dialog itself goes out of
// scope, so callers can still read them afterwards.
bool TRuleValueDialog::Execute()
{
    return exec() == Accepted;
}

bool TRuleValueDialog::EditJoin(bool& isOr, QWidget* parent)
{
    TRuleValueDialog dialog(text::ChooseAndOr, parent);
    auto* content = new QWidget;
    auto* layout = new QVBoxLayout(content);
    auto* both = new QRadioButton(Text(text::And));
    auto* either = new QRadioButton(Text(text::Or));
    layout->addWidget(both);
    layout->addWidget(either);
    (isOr ? either : both)->setChecked(true);
    // The focus starts on the button that is checked, so the arrow keys move from the present
    // choice to the other.
    content->setFocusProxy(isOr ? either : both);
    dialog.SetContent(content);
    if (!dialog.Execute())
        return false;
    isOr = either->isChecked();
    return true;
}

bool TRuleValueDialog::EditCondition(Condition& condition, ParameterType type, QWidget* parent)
{
    if (type == ParameterType::Tag)
        return EditTag(condition.tag, parent);
    // A condition without a tag has only its pattern to edit, and the title says so.
    return EditText(
        condition.pattern, condition.kind->hasTag ? text::ChooseValue : text::ValueParameter, parent);
}

bool TRuleValueDialog::EditAction(RoutingAction& action, ParameterType type, QWidget* parent)
{
    switch (type) {
    case ParameterType::DicomAddress:
        return EditAddress(action, parent);
    case ParameterType::TimeOfDay:
        return EditTime(action, parent);
    case ParameterType::Folder:
        return EditFolder(action, parent);
    case ParameterType::Database:
        return EditDatabase(action, parent);
    // A type without an editor counts as cancelled: the action stays as it is.
    default:
        return false;
    }
}

// One of the known attributes, or any other by its eight digits.
bool TRuleValueDialog::EditTag(DicomTag& tag, QWidget* parent)
{
    TRuleValueDialog dialog(text::ChooseTag, parent);
    auto* box = new QComboBox;
    box->setEditable(true);
    for (const RoutingTag& known : RoutingTags())
        box->addItem(QLatin1String(known.name));
    // The "$" that marks a tag given by digits is hidden from the user: "$00100010" is shown as
    // "00100010".
    const QString stored = TagToText(tag);
    box->setCurrentText(stored.startsWith(u'$') ? stored.sliced(1) : stored);
    box->lineEdit()->setPlaceholderText(QStringLiteral("00100010"));
    box->lineEdit()->selectAll();
    // The text is first tried as it stands, which finds known names, and then with the "$" put
    // back in front, which finds digits. 0 means that neither fits.
    const auto current = [box] {
        const QString text = box->currentText().trimmed();
        const DicomTag known = TagFromText(text);
        return known != 0 ? known : TagFromText(u'$' + text);
    };
    connect(box, &QComboBox::currentTextChanged, &dialog, [&] { dialog.Check(); });
    dialog.SetContent(box);
    // An empty box doesn't block OK, but text that is no tag does.
    dialog.SetCondition([&] { return box->currentText().trimmed().isEmpty() || current() != 0; });
    if (!dialog.Execute())
        return false;
    tag = current();
    return true;
}

// Sets no condition, so an empty text can be confirmed too.
bool TRuleValueDialog::EditText(QString& text, text::Number title, QWidget* parent)
{
    TRuleValueDialog dialog(title, parent);
    auto* line = MakeLine(text, 1024);
    line->selectAll();
    line->setToolTip(Text(text::WildcardHint));
    auto* content = new QWidget;
    auto* layout = new QVBoxLayout(content);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(line);
    layout->addWidget(new QLabel(Text(text::WildcardHint)));
    content->setFocusProxy(line);
    dialog.SetContent(content);
    if (!dialog.Execute())
        return false;
    text = line->text().trimmed(); // values of images have no blanks around them
    return true;
}

bool TRuleValueDialog::EditAddress(RoutingAction& action, QWidget* parent)
{
    const QString stored = action.Get(kAddress);
    // The parameter holds either a reference to a station by name or an address written out. A
    // station name that isn't empty tells that it is a reference.
    const QString station = ExtractStationName(stored);
    const DicomAddress address = ParseDicomAddress(stored);

    TRuleValueDialog dialog(text::ChooseAddress, parent);
    auto* isStation = new QRadioButton(Text(text::Station));
    auto* isAddress = new QRadioButton(Text(text::AddressParameter));
    auto* stations = new QComboBox;
    auto* maintain = new QPushButton(Text(text::StationsCommand));
    auto* title = MakeLine(address.aeTitle, 16);
    auto* host = MakeLine(address.host, 253);
    auto* port = new QSpinBox;
    port->setRange(0, 65535);
    port->setSpecialValueText(QStringLiteral(" ")); // shown when no port is given
    // Only an action without any address starts with the usual DICOM port. A stored address keeps
    // its own port, and 0 appears as a blank.
    port->setValue(stored.isEmpty() ? kDicomPort : address.port);

    // The names are declared outside the guarded call, so the box is filled even if the list of
    // stations stays empty. A station that is stored then still stands there, in red.
    const auto fill = [&](const QString& name) {
        QStringList names;
        Guarded([&] { names = GetStationList(QStringLiteral("ALL")); });
        FillWith(*stations, names, name);
        ShowMissing(*stations);
    };
    fill(station);
    // Needs the filled box: a new action starts with the stations if there are any, otherwise with
    // the fields for an address.
    const bool startsWithStation = !station.isEmpty() || (stored.isEmpty() && stations->count() > 0);
    (startsWithStation ? isStation : isAddress)->setChecked(true);

    auto* content = new QWidget;
    auto* layout = new QGridLayout(content);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(isStation, 0, 0, 1, 3);
    layout->addWidget(stations, 1, 1);
    layout->addWidget(maintain, 1, 2);
    layout->addWidget(isAddress, 2, 0, 1, 3);
    int row = 3;
    // Each pass fills one row, the label in column 0 and its field beside it: title in row 3, host
    // in row 4, port in row 5.
    for (const auto& [label, field] :
        {std::pair<text::Number, QWidget*>(text::AETitle, title), {text::Host, host}, {text::Port, port}}) {
        auto* text = new QLabel(Text(label));
        text->setBuddy(field);
        layout->addWidget(text, row, 0);
        layout->addWidget(field, row++, 1, 1, 2);
    }

    // Brings everything that depends on the choice up to date: only the fields of the chosen kind
    // are enabled, a missing station is red, and OK is tested anew.
    const auto update = [&] {
        for (QWidget* field : std::initializer_list<QWidget*>{title, host, port})
            field->setEnabled(isAddress->isChecked());
        stations->setEnabled(isStation->isChecked());
        ShowMissing(*stations);
        dialog.Check();
    };
    connect(isStation, &QRadioButton::toggled, &dialog, update);
    connect(stations, &QComboBox::currentIndexChanged, &dialog, update);
    connect(host, &QLineEdit::textChanged, &dialog, update);
    connect(port, &QSpinBox::valueChanged, &dialog, update);
    connect(maintain, &QPushButton::clicked, &dialog, [&] {
        ShowStationList(&dialog);
        // The current name is read before the box is cleared, so the choice survives. If that
        // station was deleted meanwhile, it comes back in red.
        fill(stations->currentText());
    });
    maintain->setAutoDefault(false);
    content->setFocusProxy(startsWithStation ? static_cast<QWidget*>(stations) : title);
    dialog.SetContent(content);
    // The test below and the value that is stored use the same cleaned input.
    const auto typed = [&] {
        return DicomAddress{title->text().trimmed(), CleanHostName(host->text()), port->value()};
    };
    // A station needs only a name here; one that is missing from the list, and so is red, is
    // accepted as well.
    dialog.SetCondition([&] {
        if (isStation->isChecked())
            return !stations->currentText().isEmpty();
        // A title with "@" would be read as another address.
        return !typed().host.isEmpty() && typed().port > 0
            && ParseDicomAddress(FormatDicomAddress(typed())) == typed();
    });
    // Nothing has been signalled yet, so the first state of the fields is set by hand.
    update();
    if (!dialog.Execute())
        return false;
    action.Set(kAddress,
        isStation->isChecked() ? MakeStationReference(stations->currentText()) : FormatDicomAddress(typed()));
    return true;
}

bool TRuleValueDialog::EditTime(RoutingAction& action, QWidget* parent)
{
    const std::optional<QTime> stored = GetScheduledTime(action);
    TRuleValueDialog dialog(text::TimeParameter, parent);
    auto* box = new QComboBox;
    // Item 0 stands for no time at all, so each time lies one place further in the box than in the
    // vector.
    box->addItem(Text(text::AtOnce));
    std::vector<QTime> times;
    // Every half hour of the day: 15 gives 15 / 2 = 7 and 15 % 2 * 30 = 30, thus 07:30.
    for (int half = 0; half < 48; ++half)
        times.emplace_back(half / 2, half % 2 * 30);
    // A stored time between the half hours gets a place of its own, in order, so that OK doesn't
    // change it. 07:45 goes behind 07:30 to place 16 and is item 17 of the box.
    if (stored && std::ranges::find(times, *stored) == times.end())
        times.insert(std::ranges::upper_bound(times, *stored), *stored);
    for (const QTime time : times)
        box->addItem(time.toString(QStringLiteral("HH:mm ")) + Text(text::OClock));
    box->setCurrentIndex(
        stored ? static_cast<int>(std::ranges::find(times, *stored) - times.begin()) + 1 : 0);
    dialog.SetContent(box);
    if (!dialog.Execute())
        return false;
    // Undoes the shift by one: item 17 is place 16 again, and item 0 gives -1, which stores no
    // time.
    const int place = box->currentIndex() - 1;
    SetScheduledTime(action, place < 0 ? std::nullopt : std::optional(times[place]));
    return true;
}

bool TRuleValueDialog::EditFolder(RoutingAction& action, QWidget* parent)
{
    // The first text of each pair is shown, the second is what gets stored.
    const std::pair<QString, QString> kPatterns[] = {{Text(text::AnyValue), {}},
        {QStringLiteral("\\%0\\%1\\"), QStringLiteral("\\%0\\%1\\")},
        {QStringLiteral("\\%Patientname\\"), QStringLiteral("\\%tag00100010\\")},
        {QStringLiteral("\\%Date\\"), QStringLiteral("\\%Systemdate\\")},
        {QStringLiteral("\\%ReferringPhysician\\"), QStringLiteral("\\%tag00080090\\")},
        {QStringLiteral("\\%Modality\\"), QStringLiteral("\\%tag00080060\\")}};

    TRuleValueDialog dialog(text::Choose, parent);
    auto* folder = MakeLine(action.Get(kDirectory), 255);
    auto* browse = new QPushButton(QStringLiteral("..."));
    browse->setAutoDefault(false);
    auto* patterns = new QComboBox;
    for (const auto& [name, pattern] : kPatterns)
        patterns->addItem(name, pattern);
    const QString stored = action.Get(kSubFolder);
    // A stored pattern that isn't among these is offered as it stands, so that confirming the
    // dialog keeps it.
    if (patterns->findData(stored) < 0)
        patterns->addItem(stored, stored);
    patterns->setCurrentIndex(patterns->findData(stored));

    auto* content = new QWidget;
    auto* layout = new QFormLayout(content);
    layout->setContentsMargins(0, 0, 0, 0);
    auto* line = new QHBoxLayout;
    line->addWidget(folder);
    line->addWidget(browse);
    layout->addRow(Text(text::FolderParameter), line);
    layout->addRow(Text(text::SubFolders), patterns);
    connect(browse, &QPushButton::clicked, &dialog, [&] {
        // An empty answer leaves the folder in the field as it was.
        if (const QString chosen = ChooseFolder(folder->text(), &dialog); !chosen.isEmpty())
            folder->setText(chosen);
    });
    connect(folder, &QLineEdit::textChanged, &dialog, [&] { dialog.Check(); });
    content->setFocusProxy(folder);
    dialog.SetContent(content);
    dialog.SetCondition(
        [&] { return !folder->text().trimmed().isEmpty() && !IsForeignPath(folder->text().trimmed()); });
    if (!dialog.Execute())
        return false;
    // The stored folder always ends with a separator: "/data/in" becomes "/data/in/", while a path
    // that ends with a slash or backslash stays as it is.
    QString directory = PathFromSetting(folder->text().trimmed());
    if (!directory.endsWith(u'/') && !directory.endsWith(u'\\'))
        directory += u'/';
    action.Set(kDirectory, directory);
    action.Set(kSubFolder, patterns->currentData().toString());
    return true;
}

// The standard database has the images already.
bool TRuleValueDialog::EditDatabase(RoutingAction& action, QWidget* parent)
{
    // Copied, because the configuration object is gone after this statement. The dialog works with
    // this list until it closes.
    const std::vector<TDatabaseItem> databases = MultiDatabaseConfig().Databases;
    TRuleValueDialog dialog(text::Database, parent);
    QStringList names;
    for (const TDatabaseItem& database : databases)
        names << database.name;

    auto* content = new QWidget;
    auto* layout = new QVBoxLayout(content);
    layout->setContentsMargins(0, 0, 0, 0);
    auto* box = new QComboBox;
    auto* problem = new QLabel;
    // The label shows a path from the configuration. By default QLabel guesses the format, and a
    // path that looks like HTML would be taken for layout.
    problem->setTextFormat(Qt::PlainText);
    layout->addWidget(box);
    layout->addWidget(problem);
    FillWith(*box, names, action.Get(kDatabase));
    // Stricter than for stations: a stored database that is no longer configured stays visible in
    // red, but OK is disabled until one is chosen that is there.
    const auto isUsable = [&] {
        const auto chosen = std::ranges::find(databases, box->currentText(), &TDatabaseItem::name);
        return chosen != databases.end() && IsThere(*chosen);
    };
    const auto update = [&] {
        const auto chosen = std::ranges::find(databases, box->currentText(), &TDatabaseItem::name);
        // The message is for a configured database whose file is missing. A name that isn't
        // configured has no path to report, so its red colour must do.
        problem->setText(chosen == databases.end() || IsThere(*chosen)
                ? QString()
                : QStringLiteral("Databasefile %1 not found.").arg(chosen->databaseFilepath));
        ShowMissing(*box);
        dialog.Check();
    };
    connect(box, &QComboBox::currentIndexChanged, &dialog, update);
    content->setFocusProxy(box);
    dialog.SetContent(content);
    dialog.SetCondition(isUsable);
    // The box was filled before it was connected, so the message and colour for the stored name
    // are set here.
    update();
    if (!dialog.Execute())
        return false;
    action.Set(kDatabase, box->currentText());
    return true;
}
