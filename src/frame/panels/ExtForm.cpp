#include "frame/panels/ExtForm.h"

#include "foundation/services/Guarded.h"
#include "frame/services/ServiceAccessors.h"

TExtForm::TExtForm(QWidget* parent)
    : QWidget(parent)
{
    if (const auto gui = FindService<IGUIManager>())
        m_subscription = gui->AddObserver(this);
}

void TExtForm::showEvent(QShowEvent* event)
{
    QWidget::showEvent(event);
    Refresh();
}

void TExtForm::Refresh()
{
    if (!isVisible())
        return;
    Guarded([this] {
        const auto gui = FindService<IGUIManager>();
        ShowView(gui ? gui->GetActiveViewItem() : nullptr);
    });
}
