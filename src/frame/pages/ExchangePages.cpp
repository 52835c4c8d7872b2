#include "frame/config/exchange/DicomserviceConfig.h"
#include "frame/config/exchange/WorklistSCPConfig.h"
#include "frame/config/exchange/WorklistSCUConfig.h"
#include "frame/pages/PageLines.h"
#include "frame/pages/RegisterPages.h"
#include "frame/pages/TableEditor.h"
#include "platform/HostName.h"

#include <QRegularExpression>

namespace {

constexpr int kTitleLength = 16; // of application entities
constexpr int kHostLength = 253;
constexpr int kDicomPort = 104;
constexpr int kIntegration = 13190; // the heading of its pages
constexpr int kDicomService = 11063;

const FieldOptions<QString> kFolder{.kind = TextKind::ExchangeFolder, .maxLength = 255};
const FieldOptions<int> kSeconds{.unit = QStringLiteral("#13350")};

template <class C> PageLine<C> MappingLine(int label, ConfigValue<QString> TFieldMappings::*field)
{
    return {label, [field](C& config) -> ConfigValue<QString>& { return config.Mappings.*field; },
        {.kind = TextKind::Digits, .maxLength = 4}};
}

// These pages only keep its settings: nothing changes in this program.
template <class C> PageLine<C> OfOtherProgram()
{
    return {[](TConfigPage& page, C&) {
        page.AddWide(MakeNote([] { return Translated(QStringLiteral("#51562")); }));
    }};
}

// What both kinds of GDT exchange have.
template <class C> std::vector<PageLine<C>> GDTLines(std::vector<PageLine<C>> more)
{
    using Fields = TFieldMappings;
    std::vector<PageLine<C>> lines = {
        OfOtherProgram<C>(),
        {12040},
        {13310, &C::Filemask},
        {13216, &C::ConvertOemToAnsi},
        {13218, &C::ConvertAnsiToOem},
        {13320},
        MappingLine<C>(10032, &Fields::Prename),
        MappingLine<C>(5004, &Fields::Name),
        MappingLine<C>(10003, &Fields::Id),
        MappingLine<C>(10002, &Fields::Birth),
        MappingLine<C>(13322, &Fields::Street),
        MappingLine<C>(13326, &Fields::PLZ),
        MappingLine<C>(13324, &Fields::City),
        MappingLine<C>(5008, &Fields::Sex),
        MappingLine<C>(13356, &Fields::Date),
        MappingLine<C>(13358, &Fields::Time),
        MappingLine<C>(13360, &Fields::Access),
        {13330},
    };
    lines.insert(lines.end(), more.begin(), more.end());
    return lines;
}

// Kept in hours.
void AddOldestImages(TConfigPage& page, TWorklistSCPConfig& config)
{
    constexpr int kDay = 24;
    const Binding<int> days{[&config] { return config.IngnoreImagesOlderThanHours / kDay; },
        [&config](int days) { config.IngnoreImagesOlderThanHours = days * kDay; }};
    page.AddField(13342, MakeEditor(days, {.range = Clamp(0, 365), .unit = QStringLiteral("#13344")}));
}

void AddProviders(TConfigPage& page, TWorklistSCUConfig& config)
{
    using Provider = TWorklistSCP;
    TableOptions<Provider> options;
    options.columns = {
        {{.title = 2751, .maxLength = kTitleLength},
            [](const Provider& provider) { return QVariant(provider.aeTitle); },
            [](Provider& provider, const QVariant& text) { provider.aeTitle = text.toString(); }},
        {{.title = 2752, .maxLength = kHostLength},
            [](const Provider& provider) { return QVariant(provider.node); },
            [](Provider& provider, const QVariant& text) { provider.node = CleanHostName(text.toString()); }},
        {{.title = 2753, .kind = CellKind::Number, .range = {1, 65535}},
            [](const Provider& provider) { return QVariant(provider.port); },
            [](Provider& provider, const QVariant& port) { provider.port = port.toInt(); }}};
    options.make = [] { return Provider{{}, kDicomPort, {}}; };
    options.isComplete = [](const Provider& provider) { return !provider.node.isEmpty(); };
    page.AddWide(MakeTable(config.SCPs, options));
}

struct UIDTable
{
    std::span<const KnownUID> known;
    int title;
    bool hasPriority;

    const KnownUID* Find(const QString& uid) const
    {
        const auto row = std::ranges::find_if(
            known, [&](const KnownUID& entry) { return uid == QLatin1String(entry.uid); });
        return row == known.end() ? nullptr : &*row;
    }
    QStringList Suggestions() const
    {
        QStringList texts;
        for (const KnownUID& entry : known)
            texts << QLatin1String(entry.uid) + u' ' + QLatin1String(entry.description);
        return texts;
    }
    // Each UID stands there once. Only standard ones stay when they are disabled.
    void Correct(AcceptedUIDs& list, int row) const
    {
        if (row < 0)
            return;
        const AcceptedUID changed = list[row];
        const KnownUID* entry = Find(changed.uid);
        if (entry)
            list[row].description = QLatin1String(entry->description);
        if (changed.uid.isEmpty())
            return;
        const bool isGone = !changed.enabled && !(entry && entry->isStandard);
        for (int other = static_cast<int>(list.size()) - 1; other >= 0; --other)
            if (list[other].uid == changed.uid && (other != row || isGone))
                list.erase(list.begin() + other);
    }
    void Remove(AcceptedUIDs& list, int row) const
    {
        const KnownUID* entry = Find(list[row].uid);
        if (entry && entry->isStandard)
            list[row].enabled = false;
        else
            list.erase(list.begin() + row);
    }
};

Editor MakeUIDTable(ConfigValue<AcceptedUIDs>& value, const UIDTable& table)
{
    static const QRegularExpression uid(QStringLiteral("^[0-9]+(\\.[0-9]+)+$"));
    TableOptions<AcceptedUID> options;
    options.columns = {{{.title = table.title, .maxLength = 64, .suggestions = table.Suggestions()},
                           [](const AcceptedUID& entry) { return QVariant(entry.uid); },
                           [](AcceptedUID& entry, const QVariant& text) { entry.uid = text.toString(); }},
        {{.title = 12046, .kind = CellKind::Check},
            [](const AcceptedUID& entry) { return QVariant(entry.enabled); },
            [](AcceptedUID& entry, const QVariant& enabled) { entry.enabled = enabled.toBool(); }}};
    if (table.hasPriority)
        options.columns.push_back({{.title = 10151, .kind = CellKind::Number, .range = {0, 10}},
            [](const AcceptedUID& entry) {
                return entry.priority == 0 ? QVariant(QString()) : QVariant(entry.priority);
            },
            [](AcceptedUID& entry, const QVariant& priority) { entry.priority = priority.toInt(); }});
    options.columns.push_back({{.title = 7265},
        [](const AcceptedUID& entry) { return QVariant(entry.description); },
        [](AcceptedUID& entry, const QVariant& text) { entry.description = text.toString().remove(u'"'); }});
    options.make = [] { return AcceptedUID(); };
    options.hasOrder = false;
    options.isComplete = [](const AcceptedUID& entry) { return uid.match(entry.uid).hasMatch(); };
    options.isEditable = [table](const AcceptedUID& entry, int column) {
        if (column == 0)
            return !uid.match(entry.uid).hasMatch();
        const bool isDescription = column == (table.hasPriority ? 3 : 2);
        return !isDescription || !table.Find(entry.uid);
    };
    options.remove = [table](AcceptedUIDs& list, int row) { table.Remove(list, row); };
    options.correct = [table](AcceptedUIDs& list, int row) { table.Correct(list, row); };
    return MakeTable(value, options);
}

void AddSOPClasses(TConfigPage& page, TDicomserviceConfig& config)
{
    const Editor table = MakeUIDTable(config.SOPClasses, {KnownStorageClasses(), 51305, false});
    page.AddWide({table.widget,
        [table, &config] {
            table.show();
            table.widget->setEnabled(!config.AcceptAllSOPClasses);
        },
        table.store});
}

void AddTransferSyntaxes(TConfigPage& page, TDicomserviceConfig& config)
{
    page.AddWide(MakeUIDTable(config.TransferSyntaxes, {KnownTransferSyntaxes(), 51306, true}));
}

}

std::vector<PageRow> ExchangePages()
{
    using Integration = TIntegrationConfig;
    using GDT = TGDTConfig;
    using Provider = TWorklistSCPConfig;
    using ProviderGDT = TWorklistSCPGDTConfig;
    using Client = TWorklistSCUConfig;
    using Dicom = TDicomserviceConfig;

    return {
        {.name = "IntegrationConfigForm",
            .title = 13190,
            .parent = kIntegration,
            .make = EditCopy<Integration>(IntegrationConfig,
                {
                    OfOtherProgram<Integration>(),
                    {13204},
                    {13192, &Integration::ImportPath, kFolder},
                    {13194, &Integration::ExportPath, kFolder},
                    {13118},
                    {13200, &Integration::WatchImportDirectory},
                    {13300, &Integration::PollingIntervallSeconds, kSeconds},
                    {13202, &Integration::UsepatientNameAndId},
                    {13374, &Integration::RequestBeforeImport},
                })},
        {.name = "GDTConfigForm",
            .title = 19002,
            .parent = kIntegration,
            .make = EditCopy<GDT>(GDTConfig,
                GDTLines<GDT>({
                    {10010, &GDT::RefPhysician},
                    {10007, &GDT::StudyDescription},
                    {13212, &GDT::DateFormat},
                    {13214, &GDT::TimeFormat},
                    {13372, &GDT::AddAsteriskToPatientId},
                }))},
        {.name = "WorklistSCPConfigForm",
            .title = 13396,
            .parent = kIntegration,
            .make = EditCopy<Provider>(WorklistSCPConfig,
                {
                    OfOtherProgram<Provider>(),
                    {13204},
                    {13192, &Provider::ImportPath, kFolder},
                    {13194, &Provider::ExportPath, kFolder},
                    {13200, &Provider::WatchImportDirectory},
                    {13300, &Provider::PollingIntervallSeconds, kSeconds},
                    {13202, &Provider::UsepatientNameAndId},
                    {13332},
                    {13336, &Provider::WriteResponseActive},
                    {10516, &Provider::GDT_Outputfilename},
                    {13300, &Provider::CheckResponseInterval, kSeconds},
                    {13334},
                    {13340, &Provider::StudyClosetimeout, {.unit = QStringLiteral("#13348")}},
                    {13338, &Provider::StudyRemovetimeout, {.unit = QStringLiteral("#13346")}},
                    {AddOldestImages},
                })},
        {.name = "WorklistSCPGDTConfigForm",
            .title = 13398,
            .parent = kIntegration,
            .make = EditCopy<ProviderGDT>(WorklistSCPGDTConfig,
                GDTLines<ProviderGDT>({
                    {1348, &ProviderGDT::ScheduledStationAE, {.maxLength = kTitleLength}},
                    {1352, &ProviderGDT::Modality, {.kind = TextKind::UpperCase, .maxLength = 16}},
                    {13370, &ProviderGDT::ScheduledPerformingPhysician},
                    {13364, &ProviderGDT::ScheduledProcedureStepDescription, {.maxLength = 64}},
                    {13368, &ProviderGDT::RequestingPhysician},
                    {10036, &ProviderGDT::ReferringPhysician},
                }))},
        {.name = "WorklistSCUConfigForm",
            .title = 13394,
            .parent = kIntegration,
            .make = EditCopy<Client>(WorklistSCUConfig,
                {
                    OfOtherProgram<Client>(),
                    {AddProviders},
                    {7, &Client::PollingActive},
                    {13300, &Client::PollingIntervalInSeconds,
                        {.range = Clamp(30, 3600), .unit = QStringLiteral("#13350")}},
                    {[](TConfigPage& page, Client& config) {
                        page.AddField(13354, MakeStatus([&config] { return config.GetLastPollingInfo(); }));
                    }},
                })},
        {.name = "DicomserviceConfigForm",
            .title = 19000,
            .parent = kDicomService,
            .make = EditCopy<Dicom>(DicomserviceConfig,
                {
                    {11035},
                    {11030, &Dicom::ServerAeTitle, {.maxLength = kTitleLength}},
                    {11034, &Dicom::ServerPort, {.range = Clamp(1, 65535)}},
                    {11031, &Dicom::PDUSize,
                        {.choices = {{"16384", 16384}, {"32768", 32768}, {"65536", 65535}}}},
                    {11032, &Dicom::Maxconnections, {.range = Clamp(1, 99)}},
                    {10190},
                    {10192, &Dicom::Username, {.maxLength = 255}},
                    {10193, &Dicom::Password, {.kind = TextKind::Password, .maxLength = 255}},
                    {11064},
                    {11066, &Dicom::AcceptAllSOPClasses},
                    {AddSOPClasses},
                    {11065},
                    {AddTransferSyntaxes},
                }),
            .hasDefaults = false},
    };
}
