/*
 * Shows the hanging protocols in one list and the layouts of the selected one in another, with
 * buttons to capture, edit, delete and apply them. The entries hold just ids, and the protocol or
 * layout is looked up in the manager whenever it is needed. Changes are made to a copy, which is
 * handed to SaveProtocol; the manager's ProtocolsChanged signal leads to Refresh, which fills the
 * lists again. Selecting a protocol fills the layouts, and that in turn sets which buttons are
 * enabled. QuickCapture does its work without the form, and updates it only if it is open.
 */
#include "viewer/protocols/HPManagerForm.h"

#include "data/container/PatientTree.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "frame/gui/SingleWindow.h"
#include "viewer/ViewerTexts.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/grid/SeriesGrid.h"
#include "viewer/protocols/HangingProtocolCapture.h"
#include "viewer/protocols/HangingProtocolEditor.h"
#include "viewer/protocols/HangingProtocolLayoutEditor.h"
#include "viewer/protocols/HangingProtocolManagerV3.h"
#include "viewer/protocols/LayoutManager.h"
#include "viewer/protocols/ProtocolMatching.h"
#include "viewer/protocols/ProtocolTexts.h"

#include <QLabel>
#include <QListWidget>
#include <QTextDocument>
#include <QToolButton>
#include <QVBoxLayout>

namespace {

constexpr int kWidth = 500;
constexpr int kId = Qt::UserRole; // the protocol's file, the layout's section

// An entry without a name is called by what its hint says.
void AddItem(QListWidget& list, const QString& name, const QString& id, const QString& hint)
{
    // Works on a copy, because the tooltip below needs the hint with its line breaks. A hint of
    // two lines, "CT" and "Chest", gives the name "CT, Chest".
    const QString shown = name.trimmed().isEmpty() ? QString(hint).replace(u'\n', QLatin1String(", ")) : name;
    auto* item = new QListWidgetItem(shown, &list);
    item->setData(kId, id);
    // Qt shows a tooltip that looks like HTML as rich text; the conversion escapes the markup, so
    // it appears as written.
    item->setToolTip(Qt::convertFromPlainText(hint)); // descriptions come from received files
}

// Empty when nothing is selected, as in an empty list.
QString IdOf(const QListWidget& list)
{
    const QListWidgetItem* item = list.currentItem();
    return item ? item->data(kId).toString() : QString();
}

// Selects the first entry when there is none with that id.
void Select(QListWidget& list, const QString& id)
{
    // Comes first so that a match can override it. With signals on, the list may therefore report
    // two changes of row for one call. In an empty list nothing gets selected.
    list.setCurrentRow(0);
    for (int row = 0; row < list.count(); ++row)
        if (list.item(row)->data(kId) == id)
            list.setCurrentRow(row);
}

// Empty, and the user is told, when there is nothing to capture.
HangableStudies StudiesToCapture(IViewerWindow& window)
{
    HangableStudies studies = TLayoutManager::Of(window).GetStudies();
    if (studies.empty())
        ShowMessage(Text(text::NothingForProtocol));
    return studies;
}

THangingProtocolLayout CaptureScreen(IViewerWindow& window, const HangableStudies& studies)
{
    // Casts to a reference, so a grid of another type raises std::bad_cast instead of giving null.
    const auto& grid = dynamic_cast<const TSeriesGrid&>(window.GetSeriesGrid());
    std::vector<QString> keys;
    for (const TSeriesArea* area : grid.GetAreas()) {
        const auto connection = area->GetConnection();
        const auto series = connection ? connection->GetSeries() : nullptr;
        // An area without a series adds an empty key rather than none. Otherwise the later keys
        // would move up and no longer match their areas.
        keys.push_back(series ? series->GetIdentifiers().GetSeriesInstanceUID() : QString());
    }
    return CaptureLayout(grid.GetLayout().GetRows(), grid.GetLayout().GetColumns(), keys, studies);
}

}

// What AddList needs to make one tool button. The pointers to members name a method and a list of
// buttons of the form, and are applied to the form at hand.
struct THPManagerForm::Button
{
    const char* icon;
    text::Number hint;
    void (THPManagerForm::*run)();
    std::vector<QToolButton*> THPManagerForm::*group = nullptr; // none: always enabled
};

THPManagerForm::THPManagerForm(IViewerWindow& window)
    : QDialog(window.GetWidget())
    , m_window(window)
{
    setWindowTitle(Text(text::HangingProtocolManager));
    auto* columns = new QHBoxLayout(this);
    columns->setContentsMargins(16, 16, 16, 16);
    columns->setSpacing(16);
    auto* left = new QVBoxLayout;
    auto* right = new QVBoxLayout;
    columns->addLayout(left);
    columns->addLayout(right);
    m_protocols = AddList(*left, text::Protocols,
        {{"list-add", text::NewProtocolHint, &THPManagerForm::CaptureProtocol},
            {"document-edit", text::EditTheProtocol, &THPManagerForm::EditProtocol,
                &THPManagerForm::m_forProtocol},
            {"edit-delete", text::DeleteTheProtocol, &THPManagerForm::DeleteProtocol,
                &THPManagerForm::m_forProtocol}});
    m_layouts = AddList(*right, text::Layouts,
        {{"list-add", text::LayoutFromScreenHint, &THPManagerForm::LayoutFromScreen,
             &THPManagerForm::m_forProtocol},
            {"dialog-ok-apply", text::ApplyLayoutHint, &THPManagerForm::ApplyLayoutToScreen,
                &THPManagerForm::m_forLayout},
            {"document-edit", text::EditTheLayout, &THPManagerForm::EditLayout, &THPManagerForm::m_forLayout},
            {"edit-delete", text::DeleteLayoutHint, &THPManagerForm::DeleteLayout,
                &THPManagerForm::m_forLayout}});
    setFixedWidth(kWidth);

    // Connected once both lists exist, because FillLayouts uses the layouts and the buttons as
    // well.
    connect(m_protocols, &QListWidget::currentRowChanged, this, &THPManagerForm::FillLayouts);
    connect(m_layouts, &QListWidget::currentRowChanged, this, &THPManagerForm::UpdateButtons);
    connect(
        m_protocols, &QListWidget::itemDoubleClicked, this, [this] { Guarded([this] { EditProtocol(); }); });
    connect(m_layouts, &QListWidget::itemDoubleClicked, this, [this] { Guarded([this] { EditLayout(); }); });
    connect(&GetHangingProtocolManager(), &THangingProtocolManagerV3::ProtocolsChanged, this,
        &THPManagerForm::Refresh);
    // Fills the lists and selects the first protocol; the one that the window uses now, if there
    // is one, then takes its place.
    Refresh();
    if (const THangingProtocol* current = TLayoutManager::Of(m_window).GetCurrentProtocol())
        SelectProtocol(current->fileName);
}

QListWidget* THPManagerForm::AddList(
    QVBoxLayout& column, text::Number title, std::initializer_list<Button> buttons)
{
    column.setSpacing(8);
    auto* caption = new QLabel(Text(title), this);
    auto* list = new QListWidget(this);
    caption->setBuddy(list);
    auto* row = new QHBoxLayout;
    row->setSpacing(4);
    for (const Button& button : buttons) {
        auto* tool = new QToolButton(this);
        tool->setIcon(QIcon::fromTheme(QLatin1String(button.icon)));
        tool->setToolTip(Text(button.hint));
        // The button shows only an icon, so a screen reader needs the hint as its name.
        tool->setAccessibleName(Text(button.hint));
        tool->setAutoRaise(true);
        tool->setIconSize({22, 22});
        // Copies the method pointer, as the descriptions of the buttons are gone by the time
        // somebody clicks.
        connect(tool, &QToolButton::clicked, this,
            [this, run = button.run] { Guarded([&] { (this->*run)(); }); });
        // UpdateButtons later enables and disables the buttons by these groups. One without a
        // group is never touched there.
        if (button.group)
            (this->*button.group).push_back(tool);
        row->addWidget(tool);
    }
    row->addStretch();
    column.addWidget(caption);
    column.addWidget(list);
    column.addLayout(row);
    return list;
}

// Null when the window has no form. Only direct children count, so a form that belongs to a widget
// further down isn't taken for this window's own.
THPManagerForm* THPManagerForm::FindFor(IViewerWindow& window)
{
    return window.GetWidget()->findChild<THPManagerForm*>({}, Qt::FindDirectChildrenOnly);
}

// Keeps to one form for each window: an open one is shown again, and a new one is made only if
// there is none. It is deleted when it closes, so a later call starts with a fresh form.
void THPManagerForm::ShowFor(IViewerWindow& window)
{
    THPManagerForm* form = FindFor(window);
    if (!form) {
        form = new THPManagerForm(window);
        form->setAttribute(Qt::WA_DeleteOnClose);
    }
    ::ShowFor(window.GetWidget(), *form);
}

// Captures the studies and the screen in one go, saves them and applies the result at once. If
// there are no studies, or the dialog isn't confirmed, nothing is saved.
void THPManagerForm::QuickCapture(IViewerWindow& window)
{
    const HangableStudies studies = StudiesToCapture(window);
    if (studies.empty())
        return;
    THangingProtocolManagerV3& manager = GetHangingProtocolManager();
    THangingProtocol protocol = ::CaptureProtocol(studies);
    THangingProtocolLayout layout = CaptureScreen(window, studies);
    if (!THangingProtocolCapture(protocol, layout, window.GetWidget()).Execute())
        return;
    // A stored protocol with the same criteria replaces the captured one, so its other layouts
    // survive and no second protocol arises. The new layout is held apart and isn't lost by this.
    // A copy is taken, because the manager's own object is only changed by saving.
    if (const THangingProtocol* known = manager.FindSameCriteria(protocol))
        protocol = *known;
    protocol.layouts.insert(protocol.layouts.begin(), layout); // the first one that fits hangs next time
    // The local protocol has been moved away, so the file name and the section are taken from the
    // saved one from here on.
    const THangingProtocol& saved = manager.SaveProtocol(std::move(protocol));
    TLayoutManager::Of(window).ApplyLayout(saved, saved.layouts.front());
    if (THPManagerForm* form = FindFor(window)) {
        // The protocol has to come first: selecting it fills the layouts anew and puts the
        // selection on the first of them.
        form->SelectProtocol(saved.fileName);
        form->SelectLayout(saved.layouts.front().section);
    }
}

// Fills the lists anew, with the same selection as far as it is still there.
void THPManagerForm::Refresh()
{
    // Both ids are read before anything is cleared, because the selection goes with the entries.
    const QString protocol = IdOf(*m_protocols);
    const QString layout = IdOf(*m_layouts);
    {
        // Without the blocker, clearing the list would run FillLayouts on a half-filled form. It
        // ends with the block, before the selection is restored.
        const QSignalBlocker blocker(m_protocols);
        m_protocols->clear();
        for (const THangingProtocol& p : GetHangingProtocolManager().GetProtocols())
            AddItem(*m_protocols, p.name, p.fileName, GetProtocolHint(p));
    }
    SelectProtocol(protocol);
    SelectLayout(layout);
}

// Leaves the list empty when no protocol is selected.
void THPManagerForm::FillLayouts()
{
    {
        const QSignalBlocker blocker(m_layouts);
        m_layouts->clear();
        if (const THangingProtocol* protocol = GetSelectedProtocol())
            for (const THangingProtocolLayout& layout : protocol->layouts)
                AddItem(*m_layouts, layout.name, layout.section, GetLayoutHint(layout));
        // Still blocked, so no signal reaches UpdateButtons; the call below makes up for that,
        // once for the whole refill.
        m_layouts->setCurrentRow(0);
    }
    UpdateButtons();
}

void THPManagerForm::UpdateButtons()
{
    for (QToolButton* button : m_forProtocol)
        button->setEnabled(GetSelectedProtocol() != nullptr);
    // A layout is only found through its protocol, so when these are enabled, a protocol is
    // selected too. ApplyLayoutToScreen relies on that.
    for (QToolButton* button : m_forLayout)
        button->setEnabled(GetSelectedLayout() != nullptr);
}

// Looks the protocol up on each call, so the form keeps no pointer that a save or a deletion could
// leave behind. Callers that want to change it make a copy.
const THangingProtocol* THPManagerForm::GetSelectedProtocol() const
{
    return GetHangingProtocolManager().Find(IdOf(*m_protocols));
}

const THangingProtocolLayout* THPManagerForm::GetSelectedLayout() const
{
    const THangingProtocol* protocol = GetSelectedProtocol();
    return protocol ? protocol->FindLayout(IdOf(*m_layouts)) : nullptr;
}

void THPManagerForm::SelectProtocol(const QString& fileName)
{
    Select(*m_protocols, fileName);
    // The list only signals when its row changes. After a refill the same row may be selected
    // again with other content, so the layouts are filled here in any case.
    FillLayouts();
}

// Searches the layouts now listed, so the right protocol must have been selected before. An
// unknown section selects the first layout.
void THPManagerForm::SelectLayout(const QString& section)
{
    Select(*m_layouts, section);
}

// Saves a protocol for the studies on the screen, unless one with the same criteria exists. In
// that case the user is told, and the existing one is selected without a change.
void THPManagerForm::CaptureProtocol()
{
    const HangableStudies studies = StudiesToCapture(m_window);
    if (studies.empty())
        return;
    THangingProtocolManagerV3& manager = GetHangingProtocolManager();
    const THangingProtocol protocol = ::CaptureProtocol(studies);
    const THangingProtocol* known = manager.FindSameCriteria(protocol);
    if (known)
        ShowMessage(Text(text::ProtocolExists));
    SelectProtocol(known ? known->fileName : manager.SaveProtocol(protocol).fileName);
}

void THPManagerForm::EditProtocol()
{
    const THangingProtocol* selected = GetSelectedProtocol();
    if (!selected)
        return;
    // The editor works on a copy, so leaving it without confirming changes nothing in the manager.
    THangingProtocol protocol = *selected;
    if (THangingProtocolEditor(TLayoutManager::Of(m_window).GetStudies(), this).Edit(protocol))
        GetHangingProtocolManager().SaveProtocol(std::move(protocol));
}

void THPManagerForm::DeleteProtocol()
{
    // Read before the question, so the answer applies to the protocol that was selected when it
    // was asked.
    const QString fileName = IdOf(*m_protocols);
    if (AskOkCancel(Text(text::RemoveProtocol)))
        GetHangingProtocolManager().DeleteProtocol(fileName);
}

// Adds the screen as the last layout, so those already there keep their precedence. QuickCapture
// puts its layout in front instead.
void THPManagerForm::LayoutFromScreen()
{
    const HangableStudies studies = StudiesToCapture(m_window);
    const THangingProtocol* selected = GetSelectedProtocol();
    if (studies.empty() || !selected)
        return;
    THangingProtocol protocol = *selected;
    protocol.layouts.push_back(CaptureScreen(m_window, studies));
    // The new section is known only from the saved protocol. SelectLayout finds it if the list was
    // refilled during the save.
    SelectLayout(GetHangingProtocolManager().SaveProtocol(std::move(protocol)).layouts.back().section);
}

// Goes through the reasons against applying one by one, and shows only the first that holds. The
// last condition does the work itself: ApplyLayout is called there, and its false leads to the
// message.
void THPManagerForm::ApplyLayoutToScreen()
{
    TLayoutManager& manager = TLayoutManager::Of(m_window);
    if (!ViewerInternalConfig().UseHangingProtocolManager)
        ShowMessage(Text(text::ProtocolsSwitchedOff));
    else if (manager.GetStudies().empty())
        ShowMessage(Text(text::NothingForLayout));
    else if (!manager.ApplyLayout(*GetSelectedProtocol(), *GetSelectedLayout()))
        ShowMessage(Text(text::LayoutDoesNotFit));
}

void THPManagerForm::EditLayout()
{
    const THangingProtocolLayout* selected = GetSelectedLayout();
    if (!selected)
        return;
    THangingProtocolLayout layout = *selected;
    if (!THangingProtocolLayoutEditor(TLayoutManager::Of(m_window).GetStudies(), this).Edit(layout))
        return;
    THangingProtocol protocol = *GetSelectedProtocol();
    // Finds the old version by its section and overwrites it where it stands. The order of the
    // layouts, and with it their precedence, stays as it was; the section must come out of the
    // editor unchanged.
    std::ranges::replace_if(
        protocol.layouts, [&](const auto& other) { return other.section == layout.section; }, layout);
    GetHangingProtocolManager().SaveProtocol(std::move(protocol));
}

void THPManagerForm::DeleteLayout()
{
    // Kept from before the question, so that the layout removed is the one the user was asked
    // about.
    const QString section = IdOf(*m_layouts);
    if (!AskOkCancel(Text(text::DeleteLayout)))
        return;
    THangingProtocol protocol = *GetSelectedProtocol();
    // Removes by section rather than by row, and the other layouts keep their order.
    std::erase_if(protocol.layouts, [&](const auto& layout) { return layout.section == section; });
    GetHangingProtocolManager().SaveProtocol(std::move(protocol));
    if (!GetSelectedLayout())
        m_protocols->setCurrentRow(-1);
}
