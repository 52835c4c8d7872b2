/*
 * Reads, writes and checks the auto-routing rules, which are kept as numbered keys in the
 * kAutoRoutingIni file. Keys() bundles the functions for a single rule, and both the Rules value
 * and FindSavedRules use it, so the two understand the same format. Once a rule is loaded,
 * ReportProblems logs what GetProblems finds; the rule itself is left unchanged.
 */
#include "frame/config/exchange/AutoroutingConfig.h"

#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "frame/config/ConfigLists.h"
#include "interfaces/RoutingRuleParser.h"
#include "platform/DataFolder.h"

#include <QFileInfo>

namespace {

constexpr QLatin1String kAction(".Action#");
const QString kRules = QStringLiteral("AUTOROUTING_RULES");

std::optional<RoutingRuleTexts> ReadRule(const IDataReader& file, const QString& key)
{
    const QString constraint = key + QStringLiteral(".Constraint");
    // The Constraint key decides whether there is a rule at all. An empty constraint still makes
    // one, while a missing name or active flag falls back to the defaults of RoutingRuleTexts.
    if (!file.ValueExists(constraint))
        return {};

    RoutingRuleTexts rule;
    rule.name = file.ReadString(key + QStringLiteral(".Name"), rule.name);
    rule.active = file.ReadBool(key + QStringLiteral(".Active"), rule.active);
    rule.constraint = file.ReadString(constraint, {});
    // Only the key of an action matters here, not its number; the actions take the order in which
    // the keys are found.
    for (const auto& [number, action] : FindNumberedKeys(file, key + kAction))
        rule.actions.push_back({file.ReadString(action + QStringLiteral(".ActionType"), {}),
            file.ReadString(action + QStringLiteral(".Data"), {})});
    return rule;
}

void WriteRule(IDataWriter& file, const QString& key, const RoutingRuleTexts& rule)
{
    file.WriteString(key + QStringLiteral(".Name"), rule.name);
    file.WriteBool(key + QStringLiteral(".Active"), rule.active);
    file.WriteString(key + QStringLiteral(".Constraint"), rule.constraint);
    // Actions are numbered afresh from 1 by their place in the list, so gaps in the numbers that
    // were read, such as 1 and 3, become 1 and 2.
    int number = 0;
    for (const RoutingActionTexts& action : rule.actions) {
        const QString actionKey = NumberedKey(key + kAction, ++number);
        file.WriteString(actionKey + QStringLiteral(".ActionType"), action.type);
        file.WriteString(actionKey + QStringLiteral(".Data"), action.data);
    }
}

void ReportProblems(const IDataReader&, const QString& key, const std::optional<RoutingRuleTexts>& rule)
{
    // There is no rule when ReadRule found no constraint.
    if (!rule)
        return;
    for (const QString& problem : rule->GetProblems())
        LogMessage({}, QStringLiteral("Autorouting"), key + QStringLiteral(" - ") + problem, LogLevel::Error);
}

const NumberedKeys<RoutingRuleTexts>& Keys()
{
    static const NumberedKeys<RoutingRuleTexts> keys{.prefix = QStringLiteral("Rule#"),
        .read = ReadRule,
        .write = WriteRule,
        .loaded = ReportProblems,
        .name = &RoutingRuleTexts::name,
        .rename = [](RoutingRuleTexts& rule, const QString& name) { rule.name = name; }};
    return keys;
}

}

TAutoroutingConfig::TAutoroutingConfig()
    : TConfigBase(kAutoRoutingIni)
{
}

QStringList RoutingRuleTexts::GetProblems() const
{
    const auto parser = FindService<IRoutingRuleParser>();
    if (!parser)
        return {};

    QStringList problems;
    // Turns an Exception into a line of text, so that one bad part doesn't keep the remaining ones
    // from being checked.
    const auto check = [&](const auto& parse) {
        try {
            parse();
        } catch (const Exception& error) {
            problems << QStringLiteral("Failed to Parse: ") + error.Message();
        }
    };
    check([&] { parser->CheckConstraint(constraint); });
    for (const RoutingActionTexts& action : actions) {
        // The type is looked up first, so an unknown one is reported as such and its data isn't
        // parsed.
        if (parser->HasActionType(action.type))
            check([&] { parser->CheckAction(action.type, action.data); });
        else
            problems << QStringLiteral("ActionClass not found: ") + action.type;
    }
    return problems;
}

ConfigRules<std::vector<RoutingRuleTexts>> TAutoroutingConfig::RuleKeys()
{
    return Numbered("Autoroutingrules", Keys(), KeptByDefaults);
}

std::optional<std::vector<RoutingRuleTexts>> TAutoroutingConfig::FindSavedRules() const
{
    const QString path = GetDefaultDataFile();
    if (!QFileInfo::exists(path))
        return {};
    // Opens the file anew instead of using the Rules value, which may hold an older state or
    // changes of its own.
    TDataSerializer file(path, kRules);
    const ReadPass pass(file.GetReader());
    return ReadNumberedList(file.GetReader(), Keys());
}

TAutoroutingConfig& AutoroutingConfig()
{
    return Config<TAutoroutingConfig>();
}
