/*
 * Keeps a panel in step with the active view. The constructor subscribes to the GUI manager, whose
 * notifications lead to Refresh(), and Refresh() hands the active view to the derived panel's
 * ShowView().
 */
#include "frame/panels/ExtForm.h"

#include "foundation/services/Guarded.h"
#include "frame/services/ServiceAccessors.h"

#include <QScrollArea>
#include <QScrollBar>
#include <QVBoxLayout>

namespace {

// A column as wide as its content, but not at the cost of the images: texts may be large or long.
class Column : public QScrollArea
{
public:
    using QScrollArea::QScrollArea;

    QSize sizeHint() const override { return widget()->sizeHint() + QSize(ScrollBarWidth(), 0); }
    QSize minimumSizeHint() const override
    {
        constexpr QSize kEnough(244, 120);
        // Narrow content keeps its own width plus the scroll bar; wider content may be squeezed to
        // 244 pixels and is then scrolled.
        return {std::min(widget()->minimumSizeHint().width() + ScrollBarWidth(), kEnough.width()),
            kEnough.height()};
    }

private:
    int ScrollBarWidth() const { return verticalScrollBar()->sizeHint().width(); }
};

}

TExtForm::TExtForm(QWidget* parent)
    : QWidget(parent)
{
    if (const auto gui = FindService<IGUIManager>())
        m_subscription = gui->AddObserver(this);
}

QWidget* TExtForm::AddScrolledContent()
{
    auto* column = new Column(this);
    auto* content = new QWidget(column);
    column->setFrameShape(QFrame::NoFrame);
    column->setWidgetResizable(true);
    column->setWidget(content);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(column);
    return content;
}

void TExtForm::showEvent(QShowEvent* event)
{
    QWidget::showEvent(event);
    Refresh();
}

void TExtForm::Refresh()
{
    // Hidden panels skip the work. Nothing is lost, because showEvent refreshes them when they
    // appear.
    if (!isVisible())
        return;
    // The manager is looked up each time; without one the panel gets null, as it does without an
    // active view.
    Guarded([this] {
        const auto gui = FindService<IGUIManager>();
        ShowView(gui ? gui->GetActiveViewItem() : nullptr);
    });
}
