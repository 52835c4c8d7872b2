/*
 * Shows the routing rules as a checkable list with a preview below, and writes a change to the
 * configuration as soon as it is made. The editor keeps a copy of the rules in m_rules, and its
 * handlers use the list's row number as index into both that copy and the stored rules, so the
 * three must agree in order. ShowStored brings list and copy in line with the configuration;
 * AddRules hands it to the page together with the widget.
 */
#include "browser/rules/RulesPage.h"

#include "browser/BrowserTexts.h"
#include "browser/rules/AutoRoutingRuleForm.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/config/ConfigLists.h"
#include "frame/gui/PushButton.h"
#include "frame/pages/PageLines.h"

#include <QHBoxLayout>
#include <QListWidget>
#include <QTextBrowser>

namespace {

using Rules = std::vector<RoutingRuleTexts>;

// The list of rules, with the text of the current one below.
class TRulesEditor : public QWidget
{
public:
    explicit TRulesEditor(TAutoroutingConfig& config)
        : m_config(config)
        , m_list(new QListWidget)
        , m_preview(new QTextBrowser)
    {
        // Otherwise a click on a link would make the QTextBrowser load its target in place of the
        // rule.
        m_preview->setOpenLinks(false);
        m_list->setMinimumHeight(8 * (m_list->fontMetrics().height() + 6));
        m_preview->setMinimumHeight(8 * (m_preview->fontMetrics().height() + 6));
        auto* buttons = new QHBoxLayout;
        buttons->addWidget(MakePushButton(text::New, [this] { Add(); }));
        m_edit = MakePushButton(text::Edit, [this] { Edit(); });
        m_delete = MakePushButton(text::Delete, [this] { Delete(); });
        buttons->addWidget(m_edit);
        buttons->addWidget(m_delete);
        buttons->addStretch();
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(0, 0, 0, 0);
        layout->addWidget(m_list, 1);
        layout->addLayout(buttons);
        layout->addWidget(m_preview, 1);

        connect(m_list, &QListWidget::currentRowChanged, this, [this] { ShowCurrent(); });
        connect(m_list, &QListWidget::itemActivated, this, [this] { Guarded([this] { Edit(); }); });
        connect(m_list, &QListWidget::itemChanged, this, [this](QListWidgetItem* item) {
            Guarded([&] { SetActive(m_list->row(item), item->checkState() == Qt::Checked); });
        });
    }

    void ShowStored()
    {
        const Rules rules = m_config.Rules;
        // An unchanged list keeps its selection. m_isShown lets the first call through even
        // without rules: an empty configuration equals the empty m_rules, and the buttons would
        // stay enabled.
        if (m_isShown && rules == m_rules)
            return;
        m_isShown = true;
        const int row = std::max(m_list->currentRow(), 0);
        {
            // Setting the check state emits itemChanged, which would call SetActive and write to
            // the configuration while the list is still being filled.
            const QSignalBlocker blocker(m_list);
            m_rules = rules;
            m_list->clear();
            for (const RoutingRuleTexts& rule : m_rules) {
                auto* item = new QListWidgetItem(rule.name, m_list);
                item->setFlags(item->flags() | Qt::ItemIsUserCheckable);
                item->setCheckState(rule.active ? Qt::Checked : Qt::Unchecked);
            }
            // Keeps the position where it can: when the last of five rules is deleted, row 4
            // becomes min(4, 3) = 3. With no rules left it is -1, which means no current row.
            m_list->setCurrentRow(std::min(row, m_list->count() - 1));
        }
        // The blocked signals didn't update the preview and the buttons.
        ShowCurrent();
    }

private:
    // A row of -1 matches no index, so that all names are returned.
    QStringList NamesWithout(int row) const
    {
        QStringList names;
        for (int i = 0; i < std::ssize(m_rules); ++i)
            if (i != row)
                names << m_rules[i].name;
        return names;
    }
    QString NewName() const
    {
        return UniqueName(Text(text::NewRoutingRule),
            [names = NamesWithout(-1)](const QString& name) { return names.contains(name); });
    }

    void Add()
    {
        TAutoRoutingRuleForm form({.name = NewName()}, NamesWithout(-1), window());
        if (form.exec() != QDialog::Accepted)
            return;
        m_config.Rules.Edit([&](Rules& rules) { rules.push_back(form.GetResult()); });
        // This is the new rule once ShowStored has refilled the list, as push_back puts it at the
        // end.
        m_list->setCurrentRow(m_list->count() - 1);
    }
    void Edit()
    {
        const int row = m_list->currentRow();
        if (row < 0)
            return;
        // The rule's own name isn't among the names passed, so it doesn't count as another rule's.
        TAutoRoutingRuleForm form(TakeApart(m_rules[row]), NamesWithout(row), window());
        if (form.exec() == QDialog::Accepted)
            m_config.Rules.Edit([&](Rules& rules) { rules[row] = form.GetResult(); });
    }
    void Delete()
    {
        const int row = m_list->currentRow();
        QString question = Text(text::DeleteRule);
        // A translation without the placeholder still names the rule: "Delete rule?" becomes
        // "Delete rule? - %s".
        if (!question.contains(QLatin1String("%s")))
            question += QStringLiteral(" - %s");
        if (row >= 0 && AskOkCancel(question.replace(QLatin1String("%s"), m_rules[row].name)))
            m_config.Rules.Edit([&](Rules& rules) { rules.erase(rules.begin() + row); });
    }
    void SetActive(int row, bool active)
    {
        m_config.Rules.Edit([&](Rules& rules) { rules[row].active = active; });
    }

    void ShowCurrent()
    {
        const int row = m_list->currentRow();
        m_edit->setEnabled(row >= 0);
        m_delete->setEnabled(row >= 0);
        if (row < 0)
            return m_preview->clear();
        // A rule that can't be taken apart or rendered shows its error here, and the other rules
        // stay usable.
        try {
            m_preview->setHtml(
                RenderRule(TakeApart(m_rules[row]), Text(text::RuleHeader), RuleLinks::None).html);
        } catch (const Exception& error) {
            m_preview->setPlainText(error.Message());
        }
    }

    TAutoroutingConfig& m_config;
    QListWidget* const m_list;
    QTextBrowser* const m_preview;
    QPushButton* m_edit = nullptr;
    QPushButton* m_delete = nullptr;
    Rules m_rules;
    bool m_isShown = false;
};

void AddRules(TConfigPage& page, TAutoroutingConfig& config)
{
    auto* editor = new TRulesEditor(config);
    page.AddWide({editor, [editor] { editor->ShowStored(); }});
    // The status function holds a reference, so the configuration must live as long as the page
    // asks for it.
    page.AddField(text::LastCheck, MakeStatus([&config] { return config.GetLastRulesCheck(); }));
}

}

PageRow RulesPage()
{
    return {.name = "AutoRoutingConfigForm",
        .title = text::AutoRouting,
        .make = EditCopy<TAutoroutingConfig>(AutoroutingConfig, {{text::RulesInOrder}, {AddRules}})};
}
