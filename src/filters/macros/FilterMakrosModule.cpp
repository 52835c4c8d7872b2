/*
 * Shows the macro of the active view and lets the user tune it. ShowView carries the view's macro
 * into the pages and the editors. On the way back a change in an editor goes through
 * TakeStrengths, which builds a new macro and hands it to TuneActiveMakro; the end of a change
 * saves it. Both ways rest on m_makro and on the editors standing in the order of its properties.
 */
#include "filters/macros/FilterMakrosModule.h"

#include "filters/FiltersTexts.h"
#include "filters/curves/LookUpGroup.h"
#include "filters/enhancement/PropertyEditor.h"
#include "filters/macros/FilterMakroFilter.h"
#include "filters/macros/MakroPages.h"
#include "filters/windowlevel/ActiveWindow.h"
#include "foundation/services/Guarded.h"

#include <QVBoxLayout>

TFilterMakrosModule::TFilterMakrosModule(QWidget* parent)
    : TExtForm(parent)
    , m_pages(new TMakroPages(this))
    , m_strengths(new QVBoxLayout)
    , m_lookUp(new TLookUpGroup(this))
{
    setObjectName(QStringLiteral("FilterMakrosModule"));
    auto* layout = new QVBoxLayout(AddScrolledContent());
    layout->addWidget(m_pages);
    layout->addLayout(m_strengths);
    layout->addWidget(m_lookUp);
    layout->addStretch();
    m_pages->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
}

void TFilterMakrosModule::ShowView(const std::shared_ptr<IViewItem>& view)
{
    setEnabled(FindWindowLevel(view) != nullptr);
    const FilterMakroPtr makro = view ? GetFilterMakro(*view) : nullptr;
    // A drag goes on while the section stays the same, so new strengths of one macro don't
    // interrupt it. It has to end before m_makro is replaced, because the handler of Finished
    // saves what m_makro holds then.
    if (m_makro && (!makro || makro->sectionName != m_makro->sectionName))
        for (TPropertyEditor* editor : m_editors)
            editor->EndDrag(); // which saves the strengths of the former macro
    m_makro = makro;
    m_pages->ShowMakro(m_makro);
    m_lookUp->ShowView(view);
    ShowStrengths(m_makro);
}

// Uses the editors again and adds some only when there are too few: 3 properties and then 5 make
// two new editors, and going back to 3 hides those two.
void TFilterMakrosModule::ShowStrengths(const FilterMakroPtr& makro)
{
    std::size_t used = 0;
    if (makro) {
        for (const FilterMakro::Step& step : makro->steps) {
            for (const FilterProperty& property : step.properties) {
                if (used == m_editors.size())
                    AddEditor();
                m_editors[used]->SetProperty(property);
                m_editors[used++]->show();
            }
        }
    }
    for (; used < m_editors.size(); ++used)
        m_editors[used]->hide();
}

void TFilterMakrosModule::AddEditor()
{
    auto* editor = new TPropertyEditor(this);
    m_strengths->addWidget(editor);
    m_editors.push_back(editor);
    connect(editor, &TPropertyEditor::Changed, this, [this] { Guarded([this] { TakeStrengths(); }); });
    connect(editor, &TPropertyEditor::Finished, this, [this] {
        Guarded([this] {
            if (m_makro)
                GetFilterMakroList()->Save(*m_makro);
        });
    });
}

void TFilterMakrosModule::TakeStrengths()
{
    if (!m_makro)
        return;
    // Others may share the former macro, so the strengths go into a copy. Editors count through
    // all steps: with steps of 2 and 3 properties, m_editors[2] holds the first property of the
    // second step.
    auto changed = std::make_shared<FilterMakro>(*m_makro);
    std::size_t next = 0;
    for (FilterMakro::Step& step : changed->steps)
        for (FilterProperty& property : step.properties)
            property = m_editors[next++]->GetProperty();
    m_makro = changed;
    TuneActiveMakro(changed);
}

Panel FilterMakrosPanel()
{
    return {.guid = "{3F7F9E97-17E2-4029-9EC7-2383458101EA}",
        .name = "FilterMakros",
        .title = text::Filters,
        .icon = "tools-wizard",
        .command = {"{4E67F429-CCE2-4D3E-97AF-ECBACD08D257}", "actShowFilterMakro"},
        .make = [](QWidget* parent) { return new TFilterMakrosModule(parent); },
        .tool = "Filter"};
}
