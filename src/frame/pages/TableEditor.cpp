/*
 * Shows a list model in a table with buttons below it. The delegate makes the field for a cell
 * from the CellStyle of its column and hands what was typed to the model, which checks and stores
 * it. The buttons act on the current row: a click first stores the cell that is still being
 * edited, then changes the model, then enables the buttons anew. MakeTable returns the widget with
 * two functions, one to show the stored list again and one to store an open cell.
 */
#include "frame/pages/TableEditor.h"

#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"
#include "frame/config/ConfigPaths.h"
#include "frame/gui/TitleValidator.h"

#include <QComboBox>
#include <QHBoxLayout>
#include <QHeaderView>
#include <QLineEdit>
#include <QPushButton>
#include <QSpinBox>
#include <QStyledItemDelegate>
#include <QTableView>
#include <QTimer>

namespace {

class TCellDelegate : public QStyledItemDelegate
{
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    QWidget* createEditor(
        QWidget* parent, const QStyleOptionViewItem& option, const QModelIndex& index) const override
    {
        // The cast holds only while the view works on the list model directly; a proxy model in
        // between would break it.
        const CellStyle& style = static_cast<const TListModelBase*>(index.model())->GetStyle(index.column());
        if (style.kind == CellKind::Color)
            return nullptr; // colours are chosen in a dialog
        if (style.kind == CellKind::Number) {
            auto* box = new QSpinBox(parent);
            // Widened to take in the present value. With a range of 0 to 65535 and a stored 70000
            // the box goes up to 70000; otherwise opening the cell would already cut the number
            // down.
            box->setRange(std::min(style.range.low, index.data(Qt::EditRole).toInt()),
                std::max(style.range.high, index.data(Qt::EditRole).toInt()));
            return box;
        }
        if (!style.suggestions.isEmpty()) {
            auto* box = new QComboBox(parent);
            box->setEditable(true);
            box->setCompleter(nullptr); // it would make 90 days of 9
            box->addItems(style.suggestions);
            return box;
        }
        QWidget* editor = QStyledItemDelegate::createEditor(parent, option, index);
        if (auto* line = qobject_cast<QLineEdit*>(editor)) {
            line->setMaxLength(style.maxLength);
            if (style.kind == CellKind::AETitle)
                line->setValidator(MakeTitleValidator(line));
        }
        return editor;
    }

    void setEditorData(QWidget* editor, const QModelIndex& index) const override
    {
        if (auto* box = qobject_cast<QComboBox*>(editor)) {
            box->setCurrentText(index.data(Qt::EditRole).toString());
            box->lineEdit()->selectAll(); // as in other cells, what is typed takes its place
        } else {
            QStyledItemDelegate::setEditorData(editor, index);
        }
    }

    void setModelData(QWidget* editor, QAbstractItemModel* model, const QModelIndex& index) const override
    {
        const CellStyle& style = static_cast<const TListModelBase*>(index.model())->GetStyle(index.column());
        // Spaces at both ends are dropped first. Upper case is asked for before the kind, so a
        // folder column with isUpperCase wouldn't get PathFromSetting.
        const auto set = [&](const QString& typed) {
            const QString text = typed.trimmed();
            model->setData(index,
                style.isUpperCase                    ? text.toUpper()
                    : style.kind == CellKind::Folder ? PathFromSetting(text)
                                                     : text);
        };
        // Only what stands before the first space counts, so a suggestion can explain itself: "90
        // days" is stored as 90.
        if (auto* box = qobject_cast<QComboBox*>(editor))
            set(box->currentText().section(u' ', 0, 0));
        else if (auto* line = qobject_cast<QLineEdit*>(editor))
            set(line->text());
        else
            QStyledItemDelegate::setModelData(editor, model, index);
    }
};

class TListView : public QTableView
{
public:
    // The next letter would overwrite the row that the first one has found, unless that can't be edited.
    void keyboardSearch(const QString& text) override
    {
        const QModelIndex cell = currentIndex();
        QTableView::keyboardSearch(text);
        // Goes back to the former cell when the one found can be edited. In a column that can't
        // be, the cell found stays current, so searching by letters still works there.
        if (currentIndex().flags().testFlag(Qt::ItemIsEditable))
            setCurrentIndex(cell);
    }

    // What is typed is only in the field until commitData passes it to the model. NoHint closes
    // the field without opening the next one.
    void StoreCell()
    {
        if (state() == EditingState)
            if (QWidget* editor = indexWidget(currentIndex())) {
                commitData(editor);
                closeEditor(editor, QAbstractItemDelegate::NoHint);
            }
    }
};

class TTableEditor : public QWidget
{
public:
    explicit TTableEditor(std::unique_ptr<TListModelBase> model)
        : m_model(model.release())
        , m_view(new TListView)
    {
        // The constructor has released the model from its unique_ptr; from here on the widget owns
        // it.
        m_model->setParent(this);
        // May come before the buttons are made, although it connects UpdateButtons: their pointers
        // are null until then and are passed over.
        SetUpView();
        auto* buttons = new QHBoxLayout;
        buttons->addWidget(AddButton(text::New, [this] { Append(); }));
        m_delete = AddButton(text::Delete, [this] { Delete(); });
        buttons->addWidget(m_delete);
        for (int column = 0; column < m_model->columnCount(); ++column)
            if (m_model->GetStyle(column).kind == CellKind::Folder) {
                m_folder = AddButton(text::ChooseFolder, [this, column] { Browse(column); });
                buttons->addWidget(m_folder);
            }
        if (m_model->HasOrder()) {
            m_up = AddButton(text::Up, [this] { Move(-1); });
            m_down = AddButton(text::Down, [this] { Move(1); });
            buttons->addWidget(m_up);
            buttons->addWidget(m_down);
        }
        buttons->addStretch();

        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(0, 0, 0, 0);
        layout->addWidget(m_view);
        layout->addLayout(buttons);
        UpdateButtons();
    }

    void ShowStored()
    {
        // Read before the model is reset, because a reset leaves no cell current. If the model
        // finds nothing new, it isn't reset, and the user's cell stays as it is.
        const int row = m_view->currentIndex().row();
        m_model->ShowStored();
        if (!m_view->currentIndex().isValid())
            Select(row);
        UpdateButtons();
    }
    void StoreCell() { m_view->StoreCell(); }

private:
    void SetUpView()
    {
        constexpr int kRows = 7;
        m_view->setModel(m_model);
        m_view->setItemDelegate(new TCellDelegate(m_view));
        m_view->setSelectionBehavior(QTableView::SelectRows);
        m_view->setSelectionMode(QTableView::SingleSelection);
        m_view->setEditTriggers(QTableView::DoubleClicked | QTableView::EditKeyPressed
            | QTableView::AnyKeyPressed | QTableView::SelectedClicked);
        m_view->setTabKeyNavigation(false);
        m_view->setShowGrid(false);
        m_view->setAlternatingRowColors(true);
        m_view->verticalHeader()->hide();
        const int line = m_view->fontMetrics().height() + 10;
        m_view->verticalHeader()->setDefaultSectionSize(line);
        // Room for seven rows and the header. With a font 15 pixels high a line is 25, and the
        // table at least 8 * 25 + 8 = 208.
        m_view->setMinimumHeight((kRows + 1) * line + 8);
        m_view->horizontalHeader()->setStretchLastSection(true);
        m_view->horizontalHeader()->setHighlightSections(false);
        int width = 2 * line; // of frame and scroll bar
        for (int column = 0; column < m_model->columnCount(); ++column) {
            m_view->setColumnWidth(column, WidthOf(m_model->GetStyle(column)));
            width += m_view->columnWidth(column);
        }
        // Wide columns don't force a wide window: beyond 60 letters the table scrolls.
        m_view->setMinimumWidth(std::min(width, 60 * m_view->fontMetrics().averageCharWidth()));
        connect(m_view, &QTableView::activated, this, [this](const QModelIndex& cell) { ChooseFor(cell); });
        connect(m_view->selectionModel(), &QItemSelectionModel::currentChanged, this,
            [this] { UpdateButtons(); });
    }
    // The wider of title and content. With letters of 7 pixels, a text of at most 255 characters
    // is held to 34 letters, 238 pixels, and one of 16 gets 112; numbers, checks and colours count
    // as 10 letters, 70.
    int WidthOf(const CellStyle& style) const
    {
        const int letter = m_view->fontMetrics().averageCharWidth();
        const int title = m_view->fontMetrics().horizontalAdvance(TableTitle(style)) + 3 * letter;
        const bool isText =
            style.kind == CellKind::Text || style.kind == CellKind::AETitle || style.kind == CellKind::Folder;
        return std::max(title, letter * (isText ? std::clamp(style.maxLength, 10, 34) : 10));
    }
    template <class Run> QPushButton* AddButton(text::Number text, Run run)
    {
        auto* button = new QPushButton(Text(text));
        // Otherwise Enter in a dialog could press this button.
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this, [this, run] {
            // Before the action, which may reset the model or move the row and so lose what is
            // typed.
            m_view->StoreCell();
            Guarded(run);
            UpdateButtons();
        });
        return button;
    }

    void Select(int row)
    {
        // After the last of five rows is deleted, row 4 becomes 3; row -1 becomes 0. An empty
        // table is left out, since clamp needs a lower limit that isn't above the upper one.
        if (m_model->rowCount() > 0)
            m_view->setCurrentIndex(m_model->index(std::clamp(row, 0, m_model->rowCount() - 1), 0));
    }
    void Append()
    {
        m_model->Append();
        Select(m_model->rowCount() - 1);
        m_view->setFocus();
        m_view->edit(m_view->currentIndex());
    }
    void Delete()
    {
        const int row = m_view->currentIndex().row();
        // The model may refuse, and then the same row is selected again. Otherwise the next entry
        // has moved up to this row.
        m_model->Remove(row);
        Select(row);
    }
    void Move(int by)
    {
        const int row = m_view->currentIndex().row();
        m_model->Move(row, row + by);
        Select(row + by);
    }
    void Browse(int column)
    {
        // The current cell can be in another column of the row than the folder.
        const QModelIndex cell = m_view->currentIndex().siblingAtColumn(column);
        const QString folder = ChooseFolder(cell.data(Qt::EditRole).toString(), window());
        if (!folder.isEmpty())
            m_model->setData(cell, folder);
    }
    void ChooseFor(const QModelIndex& cell)
    {
        if (m_model->GetStyle(cell.column()).kind != CellKind::Color)
            return;
        // No choice, no change. This comes from the view and not from one of the buttons, so it
        // needs a Guarded of its own.
        if (const auto color = ChooseColor(cell.data(Qt::EditRole).value<QColor>(), window()))
            Guarded([&] { m_model->setData(cell, *color); });
    }
    void UpdateButtons()
    {
        const int row = m_view->currentIndex().row();
        for (QPushButton* button : {m_delete, m_folder})
            if (button)
                button->setEnabled(row >= 0);
        // Up and down are made together, so one test does for both. The limits here keep Move
        // within the list, as the model doesn't check them.
        if (m_up) {
            m_up->setEnabled(row > 0);
            m_down->setEnabled(row >= 0 && row < m_model->rowCount() - 1);
        }
    }

    TListModelBase* const m_model;
    TListView* const m_view;
    QPushButton* m_delete = nullptr;
    QPushButton* m_folder = nullptr;
    QPushButton* m_up = nullptr;
    QPushButton* m_down = nullptr;
};

}

void TListModelBase::ShowLater(const QString& message)
{
    // A timer of 0 waits until control is back in the event loop. With the model as context, the
    // message is dropped if the model is gone by then.
    QTimer::singleShot(0, this, [message] { ShowMessage(message, MessageKind::Warning); });
}

QString TableTitle(const CellStyle& style)
{
    return Text(style.title);
}

Editor MakeTable(std::unique_ptr<TListModelBase> model)
{
    auto* table = new TTableEditor(std::move(model));
    // Both functions hold the bare pointer and may be called only while the widget exists.
    return {table, [table] { table->ShowStored(); }, [table] { table->StoreCell(); }};
}
