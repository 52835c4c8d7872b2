/*
 * Builds the panel of measuring tools and describes it for the frame. The constructor stacks
 * groups of command buttons, the grid settings and a button for the look of graphics in one
 * scrolled column. The buttons come from command names, partly taken from the table of graphic
 * kinds, and AddButtons arranges them. Later the form only passes the shown view on to the grid
 * group.
 */
#include "filters/measurements/MeasurementsPanel.h"

#include "filters/CommandButton.h"
#include "filters/FiltersTexts.h"
#include "filters/measurements/GraphicPropertiesForm.h"
#include "filters/measurements/GridGroup.h"
#include "filters/measurements/MeasurementCommands.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"

#include <QGroupBox>
#include <QPushButton>
#include <QToolButton>
#include <QVBoxLayout>

TMeasureForm::TMeasureForm(QWidget* parent)
    : TExtForm(parent)
{
    setObjectName(QStringLiteral("MeasurementsModule"));
    auto* layout = new QVBoxLayout(AddScrolledContent());
    QStringList tools(QStringLiteral("actPointer"));
    // A kind gets a button here if its tool has a guid and isn't in the special group. The order
    // of the table is the order of the buttons.
    for (const GraphicKind& kind : GraphicKinds())
        if (!kind.tool.guid.empty() && kind.tool.group != ToolGroup::Special)
            tools << QLatin1String(kind.tool.name);
    AddButtons(*layout, text::Measurements, tools);
    AddButtons(*layout, text::Shutter, {"actRetangleShutter"});
    AddButtons(*layout, text::DeleteMeasurements, {"actDeleteSelected", "actDeleteAll"});
    AddButtons(*layout, text::CutOut, {"actRetangleCutter"});
    m_grid = new TGridGroup(this);
    layout->addWidget(m_grid);
    auto* properties = new QPushButton(Text(text::LookDialog), this);
    connect(properties, &QPushButton::clicked, this,
        [this] { Guarded([this] { EditGraphicProperties(window()); }); });
    layout->addWidget(properties);
    // Takes the spare height, so that the groups stay together at the top.
    layout->addStretch();
}

void TMeasureForm::ShowView(const std::shared_ptr<IViewItem>& view)
{
    m_grid->ShowView(view);
}

void TMeasureForm::AddButtons(QVBoxLayout& layout, text::Number title, const QStringList& commands)
{
    constexpr int kInRow = 5;
    auto* group = new QGroupBox(Text(title), this);
    auto* grid = new QGridLayout(group);
    // The column behind the last button takes the spare width, which keeps the buttons at the
    // left.
    grid->setColumnStretch(kInRow, 1);
    layout.addWidget(group);
    for (const QString& name : commands) {
        QToolButton* const button = MakeCommandButton(name, *group);
        if (!button)
            continue;
        // Counts only the buttons really added, so a name without a button leaves no gap. With 6
        // buttons present the next one goes to row 1, column 1.
        const int place = grid->count();
        grid->addWidget(button, place / kInRow, place % kInRow);
    }
}

Panel MeasurementsPanel()
{
    return {.guid = "{8BD56C87-C8E7-413F-9C26-ABB395AB4F81}",
        .name = "Measurements",
        .title = text::Measurements,
        .icon = "tool-measure",
        .command = {"{1A248901-72E6-40E1-8417-3F3CB123D81E}", "actShowMeasurements"},
        .make = [](QWidget* parent) { return new TMeasureForm(parent); },
        .tool = "Measurements"};
}
