/*
 * Sends routing rules through the editor's form and back, and checks that neither the
 * configuration file, the displayed text nor the rules page changes them. A rule is written as
 * RoutingRuleTexts, with its constraint as text; TakeApart turns this into an EditedRule with
 * separate conditions, and PutTogether is the way back. A rule that can't be taken apart makes
 * TakeApart throw, yet it has to survive saving. The tests rely on the services that their fixture
 * registers before each of them and shuts down afterwards.
 */
#include "browser/rules/AutoRoutingRuleForm.h"
#include "browser/rules/RulesPage.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/Translation.h"
#include "frame/pages/ConfigurationForm.h"
#include "platform/DataFolder.h"
#include "routing/RegisterRouting.h"
#include "support/ConfigFiles.h"
#include "support/TestFiles.h"

#include <QListWidget>
#include <QTextBrowser>

#include <gtest/gtest.h>

namespace {

class RoutingRules : public testing::Test
{
protected:
    RoutingRules()
    {
        const auto texts = std::make_shared<TTranslation>();
        texts->LoadLanguage(SourceFile("resources/LANGUAGE.DAT"));
        TPluginServices::Instance().Register<ITranslation>(texts);
        RegisterRouting();
    }
    ~RoutingRules() override { TPluginServices::Instance().Shutdown(); }
};

// Puts the same text into the name, into one condition of each kind and into the database of the
// single action, so one value tries out every place at once.
EditedRule RuleWith(const QString& value)
{
    EditedRule rule{.name = value};
    rule.isOr = true;
    // Each condition keeps the address of its kind. Looping over a local copy of the kinds would
    // leave these pointers dangling after the return.
    for (const ConditionKind& kind : ConditionKinds())
        rule.conditions.push_back({&kind, value, kind.hasTag ? tag::PatientName : 0});
    RoutingAction copy{"TARCopyToDatabaseAction", {}};
    copy.Set("Database", value);
    rule.actions = {copy};
    return rule;
}

}

TEST_F(RoutingRules, KeepAnyValueAndShowItAsText)
{
    const ConfigFiles files;
    // Each text holds something with a meaning on the way: quotes, brackets, AND and = in the
    // constraint, "<b>" in HTML, and "%1" where a text is filled in with QString::arg.
    for (const char* text :
        {"O'Brien", "\"A\", B", "<b>", "M\u00fcller", "RE(AD)ER", "a) AND (b", "a = 'b'", "%1"}) {
        const QString value = QString::fromUtf8(text);
        const RoutingRuleTexts rule = PutTogether(RuleWith(value));
        files.Write("AutoRouting.ini", "[AUTOROUTING_RULES]\r\n");
        TAutoroutingConfig config;
        ASSERT_EQ(config.Load(files.Path("AutoRouting.ini")).toStdString(), "");
        config.Rules = std::vector{rule};
        ASSERT_EQ(config.Save(files.Path("AutoRouting.ini")).toStdString(), "");
        // A second object reads the file, so the comparison can't succeed from what the first
        // still has in memory.
        TAutoroutingConfig other;
        ASSERT_EQ(other.Load(files.Path("AutoRouting.ini")).toStdString(), "");
        ASSERT_EQ(other.Rules.Get(), std::vector{rule}) << text;

        const EditedRule read = TakeApart(other.Rules.Get().front());
        EXPECT_EQ(PutTogether(read), rule) << text;
        const auto conditions = RuleWith(value).conditions;
        ASSERT_EQ(read.conditions.size(), conditions.size());
        for (std::size_t i = 0; i < conditions.size(); ++i)
            EXPECT_TRUE(read.conditions[i] == conditions[i]) << conditions[i].kind->name << " = " << text;
        EXPECT_EQ(read.actions.front().Get("Database"), value);

        QTextBrowser browser;
        const RuleText shown = RenderRule(read, value, RuleLinks::Shown);
        browser.setHtml(shown.html);
        // The value stands once for each condition and in two more places. An unescaped "<b>"
        // would be taken as a tag and be missing from the plain text.
        EXPECT_EQ(browser.toPlainText().count(value), read.conditions.size() + 2)
            << browser.toPlainText().toStdString();
        for (int link = 1; link < std::ssize(shown.links); ++link)
            EXPECT_GT(shown.html.indexOf(QString("\"%1\"").arg(link)),
                shown.html.indexOf(QString("\"%1\"").arg(link - 1)))
                << "the keyboard goes from left to right";
    }
}

TEST_F(RoutingRules, ThatTheEditorCantShowTellWhy)
{
    // An EditedRule has one isOr for its whole list of conditions, so AND within OR doesn't fit.
    // The second rule has nothing but AND, but is refused for its grouping from the right.
    const RoutingRuleTexts rules[] = {
        {.name = "mixed",
            .constraint = "(((CalledAETITLE = A) AND (CalledAETITLE = B)) OR (CalledAETITLE = C))",
            .actions = {}},
        {.name = "on the right",
            .constraint = "((CalledAETITLE = A) AND ((CalledAETITLE = B) AND (CalledAETITLE = C)))",
            .actions = {}},
        {.name = "broken", .constraint = "((nonsense", .actions = {}},
        {.name = "unknown", .constraint = "(CalledAETITLE = A)", .actions = {{"TUnknown", {}}}},
    };
    for (const RoutingRuleTexts& rule : rules)
        EXPECT_THROW(TakeApart(rule), Exception) << rule.name.toStdString();
}

// The last rule is kept though nobody here understands it.
TEST_F(RoutingRules, StayInTheFileAsTheyAre)
{
    const ConfigFiles files(GetExeDir());
    // The numbers have a gap, and the second rule has a broken constraint, no Active and a key of
    // its own.
    const QByteArray content =
        "[AUTOROUTING_GENERAL]\r\nLastAutoroutingrulesCheck=today\r\n[AUTOROUTING_RULES]\r\n"
        "Rule#1.Name=A\r\nRule#1.Active=1\r\nRule#1.Constraint=(CalledAETITLE = A)\r\n"
        "Rule#4.Name=B\r\nRule#4.Constraint=((nonsense\r\nRule#4.Own=7\r\n";
    files.Write("Config/AutoRouting.ini", content);
    AddPages({RulesPage()});
    TConfigurationForm form;
    ASSERT_TRUE(form.SelectPage("AutoRoutingConfigForm"));
    auto* list = form.GetPage()->findChild<QListWidget*>();
    ASSERT_EQ(list->count(), 2);
    // Showing the broken rule must neither count as a change nor touch the file.
    list->setCurrentRow(1);
    EXPECT_FALSE(form.GetPage()->HasChanges());
    EXPECT_EQ(files.Read("Config/AutoRouting.ini"), content);

    list->item(0)->setCheckState(Qt::Unchecked);
    EXPECT_TRUE(form.GetPage()->HasChanges());
    EXPECT_EQ(files.Read("Config/AutoRouting.ini"), content) << "before Save";
    EXPECT_TRUE(form.GetPage()->Save());
    // The number before ".Own" is left open, as saving may count the rules anew.
    EXPECT_TRUE(files.Read("Config/AutoRouting.ini").contains(".Own=7"));
    EXPECT_FALSE(AutoroutingConfig().Rules.Get().front().active) << "in force after Save";
}
