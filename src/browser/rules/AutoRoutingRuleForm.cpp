/*
 * Builds a routing rule from lists of condition and action templates and shows it as text whose
 * values are links. The edited rule is the source of everything shown: adding, removing or editing
 * a part changes it and then calls ShowRule, which renders the text, replaces the list of links
 * and updates the removal buttons. A clicked link carries its number in that list, so text and
 * list must come from the same rendering. On OK, accept checks the rule, turns it into storable
 * texts and keeps them as the result only when no check fails.
 */
#include "browser/rules/AutoRoutingRuleForm.h"

#include "browser/BrowserTexts.h"
#include "browser/rules/RuleValueDialog.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"

#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QTextBrowser>
#include <QVBoxLayout>

namespace {

// Enter belongs to the fields and links.
QPushButton* MakeButton(text::Number text)
{
    auto* button = new QPushButton(Text(text));
    button->setAutoDefault(false);
    return button;
}

}

// Tab goes from link to link, Enter opens one. After a change the user goes on where he was.
class TRuleBrowser : public QTextBrowser
{
public:
    // With link -1 the loop doesn't run and no link is chosen. Otherwise each step moves the focus
    // on by one link, the first step landing on link 0, so link 2 takes three steps.
    void ShowText(const QString& html, int link)
    {
        setHtml(html);
        for (int i = 0; i <= link; ++i)
            focusNextPrevChild(true);
    }
};

TAutoRoutingRuleForm::TAutoRoutingRuleForm(EditedRule rule, QStringList takenNames, QWidget* parent)
    : QDialog(parent)
    , m_rule(std::move(rule))
    , m_takenNames(std::move(takenNames))
    , m_name(new QLineEdit(m_rule.name))
    , m_conditions(new QListWidget)
    , m_actions(new QListWidget)
    , m_removeCondition(MakeButton(text::RemoveTheLastCondition))
    , m_removeAction(MakeButton(text::RemoveTheLastAction))
    , m_text(new TRuleBrowser)
{
    setWindowTitle(Text(text::EditTheRule));
    // QTextBrowser would otherwise try to load the link's number as a document; anchorClicked is
    // emitted all the same.
    m_text->setOpenLinks(false);
    connect(m_text, &QTextBrowser::anchorClicked, this,
        [this](const QUrl& link) { Guarded([&] { EditValue(link.toString().toInt()); }); });

    auto* name = new QHBoxLayout;
    auto* label = new QLabel(Text(text::RuleName));
    label->setBuddy(m_name);
    name->addWidget(label);
    name->addWidget(m_name);
    auto* ok = MakeButton(text::OK);
    auto* cancel = MakeButton(text::CancelQuestion);
    connect(ok, &QPushButton::clicked, this, [this] { Guarded([this] { accept(); }); });
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    buttons->addWidget(ok);
    buttons->addWidget(cancel);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(16, 16, 16, 16);
    layout->setSpacing(10);
    layout->addLayout(name);
    layout->addLayout(MakeTemplates());
    layout->addWidget(new QLabel(Text(text::Rule)));
    layout->addWidget(m_text, 1);
    layout->addLayout(buttons);
    const int letter = fontMetrics().averageCharWidth();
    resize(letter * 130, letter * 90);
    ShowRule();
}

TAutoRoutingRuleForm::~TAutoRoutingRuleForm() = default;

// Each kind of condition gets a row, so a row's number is also the index into ConditionKinds.
// Kinds of actions can be skipped, so their rows are matched by m_actionTemplates instead, which
// hold the values given in the table of kinds.
QLayout* TAutoRoutingRuleForm::MakeTemplates()
{
    for (const ConditionKind& kind : ConditionKinds())
        m_conditions->addItem(ToText(Describe({Condition{&kind}})));
    for (const ActionKind& kind : ActionKinds()) {
        if (kind.parameters.empty())
            continue; // an action for tests, which is written into the file of rules by hand
        RoutingAction action{QLatin1String(kind.type), {}};
        for (const ActionParameter& parameter : kind.parameters)
            action.Set(parameter.name, QLatin1String(parameter.value));
        m_actions->addItem(ToText(Describe(action)));
        // Added together with its row, because AddAction finds the template by the row's number.
        m_actionTemplates.push_back(std::move(action));
    }

    auto* addCondition = MakeButton(text::Add);
    auto* addAction = MakeButton(text::Add);
    connect(addCondition, &QPushButton::clicked, this, [this] { AddCondition(); });
    connect(addAction, &QPushButton::clicked, this, [this] { AddAction(); });
    connect(m_conditions, &QListWidget::itemActivated, this, [this] { AddCondition(); });
    connect(m_actions, &QListWidget::itemActivated, this, [this] { AddAction(); });
    connect(m_removeCondition, &QPushButton::clicked, this, [this] {
        // pop_back needs a condition to remove: ShowRule disables the button while there are none.
        m_rule.conditions.pop_back();
        ShowRule();
    });
    connect(m_removeAction, &QPushButton::clicked, this, [this] {
        m_rule.actions.pop_back();
        ShowRule();
    });

    auto* both = new QHBoxLayout;
    both->setSpacing(16);
    both->addLayout(MakeList(text::Conditions, m_conditions, addCondition, m_removeCondition));
    both->addLayout(MakeList(text::Actions, m_actions, addAction, m_removeAction));
    return both;
}

QLayout* TAutoRoutingRuleForm::MakeList(
    text::Number title, QListWidget* list, QPushButton* add, QPushButton* remove)
{
    constexpr int kLines = 5;
    // AddCondition and AddAction take the current row as an index, so one is chosen from the
    // start. This needs the list to be filled already.
    list->setCurrentRow(0);
    list->setWordWrap(true);
    // Room for five rows with 6 pixels of spacing, and one line more: a font 16 pixels high gives
    // 5 * 22 + 16 = 126.
    list->setFixedHeight(kLines * (list->fontMetrics().height() + 6) + list->fontMetrics().height());
    auto* column = new QVBoxLayout;
    column->setSpacing(6);
    column->addWidget(new QLabel(Text(title)));
    column->addWidget(list);
    auto* buttons = new QHBoxLayout;
    buttons->addWidget(add);
    buttons->addWidget(remove);
    buttons->addStretch();
    column->addLayout(buttons);
    return column;
}

void TAutoRoutingRuleForm::AddCondition()
{
    m_rule.conditions.push_back({&ConditionKinds()[m_conditions->currentRow()]});
    ShowRule();
}

void TAutoRoutingRuleForm::AddAction()
{
    m_rule.actions.push_back(m_actionTemplates[m_actions->currentRow()]);
    ShowRule();
}

void TAutoRoutingRuleForm::EditValue(int link)
{
    // The index counts within the conditions or within the actions, depending on the kind. A join
    // link has no index: it changes isOr, and with it all joins at once.
    const RulePlace place = m_links.at(link);
    const bool isChanged = place.kind == RulePlace::Join ? TRuleValueDialog::EditJoin(m_rule.isOr, this)
        : place.kind == RulePlace::Condition
        ? TRuleValueDialog::EditCondition(m_rule.conditions[place.index], place.type, this)
        : TRuleValueDialog::EditAction(m_rule.actions[place.index], place.type, this);
    if (isChanged)
        ShowRule(text::RuleHeader, link);
}

// Must follow every change of m_rule, since EditValue and accept take m_links to match the rule.
void TAutoRoutingRuleForm::ShowRule(text::Number header, int link)
{
    RuleText text = RenderRule(m_rule, Text(header), RuleLinks::Shown);
    m_links = std::move(text.links);
    m_text->ShowText(text.html, link);
    m_removeCondition->setEnabled(!m_rule.conditions.empty());
    m_removeAction->setEnabled(!m_rule.actions.empty());
}

void TAutoRoutingRuleForm::Refuse(const QString& reason, QWidget* cause)
{
    ShowMessage(reason, MessageKind::Warning);
    cause->setFocus();
}

void TAutoRoutingRuleForm::accept()
{
    m_rule.name = m_name->text().trimmed();
    if (m_rule.name.isEmpty())
        return Refuse(Text(text::RuleLacksName), m_name);
    if (m_takenNames.contains(m_rule.name))
        return Refuse(Text(text::RuleNameTaken), m_name);
    if (m_rule.conditions.empty())
        return Refuse(Text(text::ConditionMissing), m_conditions);
    if (m_rule.actions.empty())
        return Refuse(Text(text::ActionMissing), m_actions);
    // Values that are still unset need no message: the text appears again under another header,
    // where they stand in red.
    if (std::ranges::any_of(m_links, [](const RulePlace& place) { return !place.isSet; })) {
        ShowRule(text::RuleIncomplete);
        return m_text->setFocus();
    }
    RoutingRuleTexts result = PutTogether(m_rule);
    QStringList problems = result.GetProblems();
    // Read back and written once more, the rule must give the same texts, or storing it would
    // change a value. TakeApart raises an exception for texts with problems, so it is tried only
    // when there are none.
    if (problems.isEmpty() && PutTogether(TakeApart(result)) != result)
        problems << Text(text::RuleValueNotStorable);
    if (!problems.isEmpty())
        return Refuse(problems.join(u'\n'), m_text);
    // Set nowhere else, so after a cancel the result is still the default one.
    m_result = std::move(result);
    QDialog::accept();
}
