// The panel "Filters".
#pragma once

#include "filters/macros/FilterMakro.h"
#include "frame/panels/ExtForm.h"
#include "frame/panels/Panel.h"

class QVBoxLayout;
class TLookUpGroup;
class TMakroPages;
class TPropertyEditor;

class TFilterMakrosModule : public TExtForm
{
public:
    explicit TFilterMakrosModule(QWidget* parent);

protected:
    void ShowView(const std::shared_ptr<IViewItem>& view) override;

private:
    void ShowStrengths(const FilterMakroPtr& makro);
    void AddEditor();
    void TakeStrengths();

    TMakroPages* m_pages;
    QVBoxLayout* m_strengths;
    // They are kept from macro to macro, so there may be more than m_makro has properties; the
    // surplus ones are hidden.
    std::vector<TPropertyEditor*> m_editors; // of all steps of the macro
    TLookUpGroup* m_lookUp;
    // Null when the view has none. TakeStrengths puts a changed copy here and leaves the former
    // object alone.
    FilterMakroPtr m_makro; // of the active view
};

Panel FilterMakrosPanel();
