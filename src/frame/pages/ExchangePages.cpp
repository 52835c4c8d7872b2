/*
 * Builds the settings pages for exchange with other programs and devices: folders, GDT files,
 * worklists and the DICOM service. ExchangePages ties each configuration to a list of lines; a
 * line is a heading, a label bound to a member, or a function that puts its own editors on the
 * page. Lines shared by several pages come from templates over the configuration type, so those
 * types must use the same member names. SOP classes and transfer syntaxes go through one table
 * builder with common rules for changing and removing UIDs. Callbacks keep references to the
 * configuration, which must outlive them.
 */
#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"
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
// The well-known port of DICOM, with which a new provider's row begins.
constexpr int kDicomPort = 104;

const FieldOptions<QString> kFolder{.kind = TextKind::ExchangeFolder, .maxLength = 255};
FieldOptions<int> InSeconds()
{
    return {.unit = Text(text::Seconds)};
}

// Binds a line to one field number inside config.Mappings. A single pointer to a member of C
// cannot reach into that nested object, so the line gets a function that combines the two steps. C
// has to have a member Mappings with the fields of TFieldMappings.
template <class C> PageLine<C> MappingLine(text::Number label, ConfigValue<QString> TFieldMappings::*field)
{
    // The return type has to be spelled out: a lambda that deduces it would return a copy, and
    // what the user enters would never reach the configuration.
    return {label, [field](C& config) -> ConfigValue<QString>& { return config.Mappings.*field; },
        {.kind = TextKind::Digits, .maxLength = 4}};
}

// A heading for settings that only another program uses: they are kept here, and change nothing in this one.
template <class C> PageLine<C> OfOtherProgram(text::Number which = text::OfOtherProgram)
{
    // The text is looked up inside the inner lambda, when the note asks for it, and not when the
    // list of lines is built. The configuration is ignored, so the line fits a page of any type.
    return {[which](TConfigPage& page, C&) { page.AddWide(MakeNote([which] { return Text(which); })); }};
}

// How the answers of both kinds of GDT exchange are written.
template <class C> std::vector<PageLine<C>> GDTAnswerLines()
{
    return {
        {text::Answers},
        {text::WriteDosTexts, &C::ConvertAnsiToOem},
        MappingLine<C>(text::StudyDateOfWorklist, &TFieldMappings::Date),
        MappingLine<C>(text::StudyTimeOfWorklist, &TFieldMappings::Time),
    };
}

// The other lines that both kinds of GDT exchange have.
template <class C> std::vector<PageLine<C>> GDTLines(std::vector<PageLine<C>> more)
{
    using Fields = TFieldMappings;
    // The list ends with the heading for defaults on purpose: whatever the caller passes in is
    // appended below and so comes under that heading.
    std::vector<PageLine<C>> lines = {
        {text::General},
        {text::FileNames, &C::Filemask},
        {text::ReadDosTexts, &C::ConvertOemToAnsi},
        {text::Fields},
        MappingLine<C>(text::FirstName, &Fields::Prename),
        MappingLine<C>(text::LastName, &Fields::Name),
        MappingLine<C>(text::PatientID, &Fields::Id),
        MappingLine<C>(text::Birthdate, &Fields::Birth),
        MappingLine<C>(text::Street, &Fields::Street),
        MappingLine<C>(text::Postcode, &Fields::PLZ),
        MappingLine<C>(text::City, &Fields::City),
        MappingLine<C>(text::SexOfPatient, &Fields::Sex),
        MappingLine<C>(text::AccessionNumberOfWorklist, &Fields::Access),
        {text::Defaults},
    };
    lines.insert(lines.end(), more.begin(), more.end());
    return lines;
}

// Puts three groups of lines into one list, in the order of the arguments. The first is taken by
// value and extended, so the caller's list does not change. It lets a page place the heading for
// another program's settings before or after the lines for the answers.
template <class C>
std::vector<PageLine<C>> Joined(std::vector<PageLine<C>> lines, const std::vector<PageLine<C>>& more,
    const std::vector<PageLine<C>>& last)
{
    lines.insert(lines.end(), more.begin(), more.end());
    lines.insert(lines.end(), last.begin(), last.end());
    return lines;
}

// The setting counts hours, the page days.
void AddOldestImages(TConfigPage& page, TWorklistSCPConfig& config)
{
    // Whole days only: 36 hours are shown as 36 / 24 = 1 day, and storing that 1 writes 24 hours
    // back. The upper limit of 365 days becomes 8760 hours.
    constexpr int kDay = 24;
    // Both functions hold the configuration by reference, so they read and write the object of the
    // page and must not be called after it is gone.
    const Binding<int> days{[&config] { return config.IngnoreImagesOlderThanHours / kDay; },
        [&config](int days) { config.IngnoreImagesOlderThanHours = days * kDay; }};
    page.AddField(text::IgnoreImagesOlderThan,
        MakeEditor(days, {.range = Clamp(0, 365), .unit = Text(text::DaysAfterwards)}));
}

// Adds the table of worklist providers that the client can query. Each column pairs a description
// of the cell with a getter and a setter for one member, and the host name passes through
// CleanHostName before it is kept.
void AddProviders(TConfigPage& page, TWorklistSCUConfig& config)
{
    using Provider = TWorklistSCP;
    TableOptions<Provider> options;
    options.columns = {
        {{.title = text::AETitle, .kind = CellKind::AETitle, .maxLength = kTitleLength},
            [](const Provider& provider) { return QVariant(provider.aeTitle); },
            [](Provider& provider, const QVariant& text) { provider.aeTitle = text.toString(); }},
        {{.title = text::Host, .maxLength = kHostLength},
            [](const Provider& provider) { return QVariant(provider.node); },
            [](Provider& provider, const QVariant& text) { provider.node = CleanHostName(text.toString()); }},
        {{.title = text::Port, .kind = CellKind::Number, .range = {1, 65535}},
            [](const Provider& provider) { return QVariant(provider.port); },
            [](Provider& provider, const QVariant& port) { provider.port = port.toInt(); }}};
    // A new row has only its port filled in. The initializers go by position, so a change in the
    // order of the members of TWorklistSCP has to be followed here.
    options.make = [] { return Provider{{}, kDicomPort, {}}; };
    // The host decides alone whether a row is complete; a provider without a title still counts as
    // complete.
    options.isComplete = [](const Provider& provider) { return !provider.node.isEmpty(); };
    page.AddWide(MakeTable(config.SCPs, options));
}

// The rules for one table of accepted UIDs, measured against a list of known ones. The span does
// not own its entries: copies of this struct are kept in the callbacks of the table, so the known
// list has to live at least as long as they do.
struct UIDTable
{
    std::span<const KnownUID> known;
    text::Number title;
    // Adds a column before the description, which moves the description from column 2 to column 3.
    bool hasPriority;

    // Gives the known entry with exactly this UID, or null for one that is not known. The pointer
    // leads into the known list, so it stays valid when rows of the user's list are erased.
    const KnownUID* Find(const QString& uid) const
    {
        const auto row = std::ranges::find_if(
            known, [&](const KnownUID& entry) { return uid == QLatin1String(entry.uid); });
        return row == known.end() ? nullptr : &*row;
    }
    // Each suggestion is the UID, a space and the description, in the order of the known list.
    QStringList Suggestions() const
    {
        QStringList texts;
        for (const KnownUID& entry : known)
            texts << QLatin1String(entry.uid) + u' ' + QLatin1String(entry.description);
        return texts;
    }
    // Each UID is in the list once. Only standard ones stay when they are disabled.
    void Correct(AcceptedUIDs& list, int row) const
    {
        // A negative row stands for no row, and must not be used as an index.
        if (row < 0)
            return;
        // A copy, because the loop below may erase this very row, and a reference would then point
        // to something else. Only the UID and the check mark are read from it, so the description
        // set next need not be in it.
        const AcceptedUID changed = list[row];
        const KnownUID* entry = Find(changed.uid);
        // A known UID gets its own description, whatever was in the row before.
        if (entry)
            list[row].description = QLatin1String(entry->description);
        // Rows without a UID are not duplicates of each other; without this return, one unfinished
        // row would remove the others.
        if (changed.uid.isEmpty())
            return;
        // Switching off a UID that is not a standard one means giving it up, so its row goes too.
        // A standard one stays in the list, disabled, and can be switched on again.
        const bool isGone = !changed.enabled && !(entry && entry->isStandard);
        // Going backwards keeps the indexes still to be visited, and the comparison with row,
        // correct after an erasure. With the UIDs A, B, A and row 2 just changed and enabled, row
        // 2 stays, row 1 differs and row 0 is erased: the row changed last wins. If A is disabled
        // and not standard, both of its rows go.
        for (int other = static_cast<int>(list.size()) - 1; other >= 0; --other)
            if (list[other].uid == changed.uid && (other != row || isGone))
                list.erase(list.begin() + other);
    }
    // Deleting follows the same rule as switching off: a standard UID is only disabled, any other
    // row is erased. The row must exist, as it is used as an index without a test.
    void Remove(AcceptedUIDs& list, int row) const
    {
        const KnownUID* entry = Find(list[row].uid);
        if (entry && entry->isStandard)
            list[row].enabled = false;
        else
            list.erase(list.begin() + row);
    }
};

// Builds the table for either kind of UID. The rules are handed to the callbacks as copies of the
// UIDTable, since the argument itself may be a temporary that ends with the call.
Editor MakeUIDTable(ConfigValue<AcceptedUIDs>& value, const UIDTable& table)
{
    // At least two groups of digits joined by single dots: "1.2" matches, "1" and "1.2." do not.
    // Being static, it can be used in the lambdas without a capture and is compiled once.
    static const QRegularExpression uid(QStringLiteral("^[0-9]+(\\.[0-9]+)+$"));
    TableOptions<AcceptedUID> options;
    options.columns = {{{.title = table.title, .maxLength = 64, .suggestions = table.Suggestions()},
                           [](const AcceptedUID& entry) { return QVariant(entry.uid); },
                           [](AcceptedUID& entry, const QVariant& text) { entry.uid = text.toString(); }},
        {{.title = text::CompressionOn, .kind = CellKind::Check},
            [](const AcceptedUID& entry) { return QVariant(entry.enabled); },
            [](AcceptedUID& entry, const QVariant& enabled) { entry.enabled = enabled.toBool(); }}};
    // This has to come between the check mark and the description, because isEditable finds the
    // description by its position.
    if (table.hasPriority)
        options.columns.push_back({{.title = text::Priority, .kind = CellKind::Number, .range = {0, 10}},
            [](const AcceptedUID& entry) {
                // Priority 0 is shown as an empty cell, and an empty text becomes 0 again through
                // toInt.
                return entry.priority == 0 ? QVariant(QString()) : QVariant(entry.priority);
            },
            [](AcceptedUID& entry, const QVariant& priority) { entry.priority = priority.toInt(); }});
    // Double quotes are dropped from what is entered: a "b" c is kept as a b c.
    options.columns.push_back({{.title = text::Description},
        [](const AcceptedUID& entry) { return QVariant(entry.description); },
        [](AcceptedUID& entry, const QVariant& text) { entry.description = text.toString().remove(u'"'); }});
    options.make = [] { return AcceptedUID(); };
    options.hasOrder = false;
    options.isComplete = [](const AcceptedUID& entry) { return uid.match(entry.uid).hasMatch(); };
    options.isEditable = [table](const AcceptedUID& entry, int column) {
        // A UID can be typed only until it is valid. After that it is fixed, and another one needs
        // a row of its own.
        if (column == 0)
            return !uid.match(entry.uid).hasMatch();
        // The description of a known UID is locked, as Correct would overwrite it anyway. For
        // other UIDs it is free text.
        const bool isDescription = column == (table.hasPriority ? 3 : 2);
        return !isDescription || !table.Find(entry.uid);
    };
    options.remove = [table](AcceptedUIDs& list, int row) { table.Remove(list, row); };
    options.correct = [table](AcceptedUIDs& list, int row) { table.Correct(list, row); };
    return MakeTable(value, options);
}

// Adds the table of SOP classes, which is of use only while not every class is accepted.
void AddSOPClasses(TConfigPage& page, TDicomserviceConfig& config)
{
    // The last argument leaves out the priority, so this table has three columns.
    const Editor table = MakeUIDTable(config.SOPClasses, {KnownStorageClasses(), text::SOPClass, false});
    page.AddWide({table.widget,
        [table, &config] {
            // The table's own show comes first, then the enabled state is derived from the
            // setting. The rows stay visible when the table is disabled, and storing goes through
            // the table's own function.
            table.show();
            table.widget->setEnabled(!config.AcceptAllSOPClasses);
        },
        table.store});
}

// Same table as for SOP classes, but with a priority from 0 to 10 for each syntax, and without a
// condition that disables it.
void AddTransferSyntaxes(TConfigPage& page, TDicomserviceConfig& config)
{
    page.AddWide(
        MakeUIDTable(config.TransferSyntaxes, {KnownTransferSyntaxes(), text::TransferSyntax, true}));
}

}

// The rows of all exchange pages. On the GDT page the lines for the answers stand before the
// heading for the other program; on the page for worklists from GDT that heading comes first, so
// the answers fall under it as well. Moving a line across such a heading changes what the page
// tells the user about it.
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
            .title = text::Integration,
            .parent = text::Integration,
            .make = EditCopy<Integration>(IntegrationConfig,
                {
                    {text::Folders},
                    {text::ExportFolder, &Integration::ExportPath, kFolder},
                    OfOtherProgram<Integration>(),
                    {text::ImportFolder, &Integration::ImportPath, kFolder},
                    {text::Behaviour},
                    {text::WatchTheImportFolder, &Integration::WatchImportDirectory},
                    {text::LookEvery, &Integration::PollingIntervallSeconds, InSeconds()},
                    {text::MatchPatients, &Integration::UsepatientNameAndId},
                    {text::AskBeforeImport, &Integration::RequestBeforeImport},
                })},
        {.name = "GDTConfigForm",
            .title = text::GDT,
            .parent = text::Integration,
            .make = EditCopy<GDT>(GDTConfig,
                Joined<GDT>(GDTAnswerLines<GDT>(), {OfOtherProgram<GDT>()},
                    GDTLines<GDT>({
                        {text::ReferringPhysician, &GDT::RefPhysician},
                        {text::StudyDescription, &GDT::StudyDescription},
                        {text::FormatOfDates, &GDT::DateFormat},
                        {text::FormatOfTimes, &GDT::TimeFormat},
                        {text::AsteriskForPatientID, &GDT::AddAsteriskToPatientId},
                    })))},
        {.name = "WorklistSCPConfigForm",
            .title = text::WorklistProvider,
            .parent = text::Integration,
            .make = EditCopy<Provider>(WorklistSCPConfig,
                {
                    {text::Answers},
                    {text::WriteAnAnswerFile, &Provider::WriteResponseActive},
                    {text::ExportFolder, &Provider::ExportPath, kFolder},
                    {text::FileName, &Provider::GDT_Outputfilename},
                    OfOtherProgram<Provider>(),
                    {text::Folders},
                    {text::ImportFolder, &Provider::ImportPath, kFolder},
                    {text::WatchTheImportFolder, &Provider::WatchImportDirectory},
                    {text::LookEvery, &Provider::PollingIntervallSeconds, InSeconds()},
                    {text::MatchPatients, &Provider::UsepatientNameAndId},
                    {text::Answers},
                    {text::LookEvery, &Provider::CheckResponseInterval, InSeconds()},
                    {text::Studies},
                    {text::CloseStudiesAfter, &Provider::StudyClosetimeout, {.unit = Text(text::Minutes)}},
                    {text::RemoveStudiesAfter, &Provider::StudyRemovetimeout, {.unit = Text(text::DaysOld)}},
                    {AddOldestImages},
                })},
        {.name = "WorklistSCPGDTConfigForm",
            .title = text::WorklistFromGDT,
            .parent = text::Integration,
            .make = EditCopy<ProviderGDT>(WorklistSCPGDTConfig,
                Joined<ProviderGDT>({OfOtherProgram<ProviderGDT>()}, GDTAnswerLines<ProviderGDT>(),
                    GDTLines<ProviderGDT>({
                        {text::Station, &ProviderGDT::ScheduledStationAE, {.maxLength = kTitleLength}},
                        {text::ModalityCode, &ProviderGDT::Modality,
                            {.kind = TextKind::UpperCase, .maxLength = 16}},
                        {text::PerformingPhysicianOfWorklist, &ProviderGDT::ScheduledPerformingPhysician},
                        {text::DescriptionOfWorklist, &ProviderGDT::ScheduledProcedureStepDescription,
                            {.maxLength = 64}},
                        {text::RequestingPhysician, &ProviderGDT::RequestingPhysician},
                        {text::ReferringPhysicianOfWorklist, &ProviderGDT::ReferringPhysician},
                    })))},
        {.name = "WorklistSCUConfigForm",
            .title = text::WorklistClient,
            .parent = text::Integration,
            .make = EditCopy<Client>(WorklistSCUConfig,
                {
                    OfOtherProgram<Client>(),
                    {AddProviders},
                    {text::On, &Client::PollingActive},
                    {text::LookEvery, &Client::PollingIntervalInSeconds,
                        {.range = Clamp(30, 3600), .unit = Text(text::Seconds)}},
                    {[](TConfigPage& page, Client& config) {
                        // Both texts come from functions, so the status is read from the
                        // configuration when it is asked for and not when the page is built. There
                        // is nothing to store.
                        page.AddField(text::LastQuery,
                            MakeStatus([&config] { return config.GetLastPollingInfo(); },
                                [&config] { return config.GetLastPollingDetails(); }));
                    }},
                })},
        {.name = "DicomserviceConfigForm",
            .title = text::DicomServicePage,
            .parent = text::DicomService,
            .make = EditCopy<Dicom>(DicomserviceConfig,
                {
                    {text::ServiceHeading},
                    {text::AETitleOfService, &Dicom::ServerAeTitle,
                        {.kind = TextKind::AETitle, .maxLength = kTitleLength}},
                    {text::PortOfService, &Dicom::ServerPort, {.range = Clamp(1, 65535)}},
                    {text::LargestPDU, &Dicom::PDUSize,
                        {.choices = {{"16384", 16384}, {"32768", 32768}, {"65536", 65535}}}},
                    {text::Connections, &Dicom::Maxconnections, {.range = Clamp(1, 99)}},
                    {text::LogOn},
                    OfOtherProgram<Dicom>(text::OfServiceProgram),
                    {text::UserNameOfService, &Dicom::Username, {.maxLength = 255}},
                    {text::PasswordOfService, &Dicom::Password,
                        {.kind = TextKind::Password, .maxLength = 255}},
                    {text::SOPClasses},
                    {text::AcceptEverySOPClass, &Dicom::AcceptAllSOPClasses},
                    {AddSOPClasses},
                    {text::TransferSyntaxes},
                    {AddTransferSyntaxes},
                }),
            .hasDefaults = false},
    };
}
