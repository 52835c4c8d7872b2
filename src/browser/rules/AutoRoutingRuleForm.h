#pragma once

#include "browser/BrowserTexts.h"
#include "browser/rules/EditedRule.h"
#include "foundation/texts/TextNumbers.h"

#include <QDialog>

class QLineEdit;
class QListWidget;
class QPushButton;
class TRuleBrowser;

// Puts a routing rule together from conditions and actions. Their values are links in its text.
class TAutoRoutingRuleForm : public QDialog
{
    Q_OBJECT
public:
    // The rule can't take the names of the other rules.
    TAutoRoutingRuleForm(EditedRule rule, QStringList takenNames, QWidget* parent);
    ~TAutoRoutingRuleForm() override;

    const RoutingRuleTexts& GetResult() const { return m_result; } // after OK

    void accept() override;

private:
    QLayout* MakeTemplates();
    QLayout* MakeList(text::Number title, QListWidget* list, QPushButton* add, QPushButton* remove);
    void AddCondition();
    void AddAction();
    void EditValue(int link);
    // Shows the text of the rule anew, with the focus on that link.
    void ShowRule(text::Number header = text::RuleHeader, int link = -1);
    void Refuse(const QString& reason, QWidget* cause);

    EditedRule m_rule;
    const QStringList m_takenNames;
    RoutingRuleTexts m_result;
    std::vector<RulePlace> m_links;

    std::vector<RoutingAction> m_actionTemplates;
    QLineEdit* const m_name;
    QListWidget* const m_conditions;
    QListWidget* const m_actions;
    QPushButton* const m_removeCondition;
    QPushButton* const m_removeAction;
    TRuleBrowser* const m_text;
};
