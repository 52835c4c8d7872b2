/*
 * Offers the usual grids as buttons and free numbers in fields, for series areas and for image
 * tiles. AddGroup builds both halves alike and gets the matching apply method as a pointer to
 * member. Applying changes the window at once, while numbers edited in the fields are written to
 * the default hanging protocol when the dialog closes, whether they were applied or not.
 */
#include "viewer/window/LayoutDialog.h"

#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/actions/PluginManager.h"
#include "frame/config/viewer/HangingProtocolConfig.h"
#include "frame/gui/PushButton.h"
#include "frame/services/ServiceAccessors.h"
#include "viewer/ViewerTexts.h"
#include "viewer/grid/SeriesGrid.h"
#include "viewer/grid/SeriesPlacement.h"

#include <QDialogButtonBox>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QSpinBox>
#include <QToolButton>

namespace {

constexpr int kButtonsInRow = 4;

// Describes the present division of the window as a protocol. The cast to a reference throws if
// the grid isn't a TSeriesGrid. With no focused area the image numbers keep the defaults of
// THPProtocol.
THPProtocol LayoutOf(IViewerWindow& window)
{
    THPProtocol protocol;
    const auto& grid = dynamic_cast<const TSeriesGrid&>(window.GetSeriesGrid()).GetLayout();
    protocol.seriesAreaColumns = grid.GetColumns();
    protocol.seriesAreaRows = grid.GetRows();
    if (const ISeriesArea* area = GetGUIManager()->GetFocusedSeriesArea()) {
        protocol.imageColumns = area->GetTiles().width();
        protocol.imageRows = area->GetTiles().height();
    }
    return protocol;
}

}

TLayoutDialog::TLayoutDialog(IViewerWindow& window)
    : QDialog(window.GetWidget())
    , m_window(window)
{
    setWindowTitle(Text(text::Layout));
    // Becomes layout() of the dialog, which AddGroup uses, so it has to be made first.
    new QVBoxLayout(this);
    m_series = AddGroup(text::SeriesGrid,
        "actSeries1x1 actSeries1x2 actSeries2x1 actSeries2x2 actSeries2x3 actSeries3x2 actSeries3x3"
        " actSeries2x4 actSeries3x4 actSeries4x3 actSeries4x4",
        ISeriesGrid::kMostColumns, &TLayoutDialog::ApplySeries);
    m_tiles = AddGroup(text::ImageTiles,
        "actTiles1x1 actTiles1x2 actTiles2x1 actTiles2x2 actTiles2x3 actTiles3x2 actTiles3x3 actTiles4x4", 25,
        &TLayoutDialog::ApplyTiles);
    auto* buttons = new QDialogButtonBox(this);
    connect(buttons->addButton(Text(text::Close), QDialogButtonBox::AcceptRole), &QPushButton::clicked, this,
        &QDialog::accept);
    layout()->addWidget(buttons);

    // The default protocol goes before the present layout. The argument of value_or is evaluated
    // in either case, so LayoutOf runs even when its result isn't needed.
    const THPProtocol shown = HangingProtocolConfig().GetDefaultProtocol().value_or(LayoutOf(window));
    m_series.columns->setValue(shown.seriesAreaColumns);
    m_series.rows->setValue(shown.seriesAreaRows);
    m_tiles.columns->setValue(shown.imageColumns);
    m_tiles.rows->setValue(shown.imageRows);
    // Connected after the values were set, so that only later changes mark a field. A stored
    // number above a field's range is shown as the largest allowed, but stays as it was in the
    // protocol unless the field is changed.
    for (QSpinBox* field : {m_series.columns, m_series.rows, m_tiles.columns, m_tiles.rows})
        connect(field, &QSpinBox::valueChanged, field, [field] { field->setProperty("isChanged", true); });
}

TLayoutDialog::Grid TLayoutDialog::AddGroup(
    text::Number title, const char* commands, int largest, void (TLayoutDialog::*apply)())
{
    auto* group = new QGroupBox(Text(title), this);
    layout()->addWidget(group);
    auto* content = new QVBoxLayout(group);

    auto* usual = new QGridLayout;
    content->addLayout(usual);
    for (const QString& name : QString::fromLatin1(commands).split(' ')) {
        auto* button = new QToolButton(group);
        // The button takes icon, text and state from the window's action. Each name in the list
        // has to belong to a registered command, as the result of FindCommand is used unchecked.
        button->setDefaultAction(m_window.FindAction(GetPluginManager()->FindCommand(name)->guid));
        button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
        button->setIconSize({24, 24});
        // The count before adding is the next free index: the sixth button has 5 and lands in row
        // 1, column 1.
        const int index = usual->count();
        usual->addWidget(button, index / kButtonsInRow, index % kButtonsInRow);
    }

    auto* free = new QHBoxLayout;
    content->addLayout(free);
    const auto addField = [&](text::Number label) {
        auto* field = new QSpinBox(group);
        field->setRange(1, largest);
        free->addWidget(new QLabel(Text(label), group));
        free->addWidget(field);
        // The key closes the dialog, too.
        connect(field->findChild<QLineEdit*>(), &QLineEdit::returnPressed, this,
            [this, apply] { Guarded([&] { (this->*apply)(); }); });
        return field;
    };
    // Braces evaluate from left to right, which puts the columns field before the rows field in
    // the dialog.
    const Grid grid{addField(text::LayoutColumns), addField(text::LayoutRows)};
    free->addWidget(MakePushButton(text::Apply, [this, apply] { (this->*apply)(); }));
    return grid;
}

void TLayoutDialog::ApplySeries()
{
    m_window.GetSeriesGrid().SetLayout(m_series.columns->value(), m_series.rows->value());
    FillFollowingAreas(m_window.GetSeriesGrid());
}

void TLayoutDialog::ApplyTiles()
{
    // Without a focused area the numbers aren't applied.
    if (ISeriesArea* area = GetGUIManager()->GetFocusedSeriesArea())
        area->SetLayout(m_tiles.columns->value(), m_tiles.rows->value());
}

// Accepting, rejecting and closing the window all end here, so changes are stored with the Escape
// key, too.
void TLayoutDialog::done(int result)
{
    Guarded([this] { StoreChanges(); });
    QDialog::done(result);
}

void TLayoutDialog::StoreChanges() const
{
    THangingProtocolConfig& config = HangingProtocolConfig();
    const auto standard = config.GetDefaultProtocol();
    // With no default protocol there is nothing to change, and the numbers are dropped.
    if (!standard)
        return;
    THPProtocol changed = *standard;
    const std::pair<QSpinBox*, int*> fields[] = {{m_series.columns, &changed.seriesAreaColumns},
        {m_series.rows, &changed.seriesAreaRows}, {m_tiles.columns, &changed.imageColumns},
        {m_tiles.rows, &changed.imageRows}};
    // Fields that weren't touched keep the stored number, even where the field shows another.
    for (const auto& [field, value] : fields)
        if (field->property("isChanged").toBool())
            *value = field->value();
    // A number that was changed and set back, say from 2 to 3 to 2, doesn't cause the file to be
    // written.
    if (changed == *standard)
        return;
    auto protocols = config.Protocols.Get();
    // The entry is found by comparing whole protocols, so the old value has to stay unaltered up
    // to here; that is why the edits went into a copy. Equal entries would be replaced together.
    std::ranges::replace(protocols, *standard, changed);
    config.Protocols = protocols;
    config.SaveToDefaultFile();
}
