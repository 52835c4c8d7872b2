/*
 * Shows the stored passwords of encrypted discs and prints a sheet again on request. Each time the
 * window is shown, it queues a Refresh, which reads the table anew from the standard database. The
 * model Rows reveals passwords when a cell or a sheet needs them. Print builds the sheet from the
 * current row in the main thread and gives it to a worker, so that waiting for the print server
 * doesn't block the window.
 */
#include "browser/discs/PasswordListForm.h"

#include "browser/BrowserTexts.h"
#include "database/records/DiscPasswords.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/gui/PushButton.h"
#include "frame/gui/SingleWindow.h"
#include "frame/gui/WindowSize.h"

#include <QHeaderView>
#include <QMenu>
#include <QPointer>
#include <QVBoxLayout>

namespace {

// The order is that of the columns in Refresh's SELECT and of kTitles and kWidths, which are read
// by the same index. A change to one must be made in all four.
enum Column
{
    Created,
    Medium,
    Patient,
    BirthDate,
    Password
};
constexpr text::Number kTitles[] = {
    text::CreatedColumn, text::DiscLabel, text::PatientName, text::Birthdate, text::PasswordOfService};
// Widths at a text scale of 1; Refresh multiplies them, so at 1.5 the patient's 300 become 450.
// The last column also takes what room is left.
constexpr int kWidths[] = {150, 130, 300, 110, 150};

// Older programs wrote a date of this year when the date of birth wasn't known.
constexpr int kYearOfNone = 1899;

}

// Changes only the text and tooltip of two columns: birth dates are formatted and passwords
// revealed. Other roles and columns come from the base model.
class TPasswordListForm::Rows : public TSqlTableModel
{
public:
    using TSqlTableModel::TSqlTableModel;

    QVariant data(const QModelIndex& index, int role) const override
    {
        const bool isText = role == Qt::DisplayRole || role == Qt::ToolTipRole;
        if (isText && index.column() == BirthDate)
            return GetBirthDate(index.row());
        if (isText && index.column() == Password)
            try {
                // Qt's views can't cope with an exception from data(), so a password that can't be
                // revealed shows the error in its own cell and the other rows stay readable.
                return RevealPassword(TSqlTableModel::data(index, Qt::DisplayRole).toString());
            } catch (const Exception& error) {
                return error.Message();
            }
        return TSqlTableModel::data(index, role);
    }
    // Goes through data() above and so gives the text as the table shows it.
    QString GetText(int row, Column column) const { return index(row, column).data().toString(); }

    // Unlike data(), this lets an error in revealing the password reach the caller. Otherwise the
    // error text would be printed on the sheet as if it were the password.
    PasswordSheet GetSheet(int row) const
    {
        return {.mediumName = GetText(row, Medium),
            .patientNames = GetText(row, Patient),
            .birthDate = GetBirthDate(row),
            .password = RevealPassword(GetValue(row, QStringLiteral("passwordtext")).toString())};
    }

private:
    QString GetBirthDate(int row) const
    {
        const QDate date = GetValue(row, QStringLiteral("birthdate")).toDate();
        // Any date in 1899 gives an empty text, as does a missing one; 1 January 1900 is shown.
        return date.isValid() && date.year() != kYearOfNone ? DateToDisplayText(date) : QString();
    }
};

// The table is built from the model, so m_rows has to stay declared before m_table. The worker's
// function captures nothing of the window and gets all it needs in the sheet.
TPasswordListForm::TPasswordListForm(QWidget* parent)
    : QDialog(parent)
    , m_rows(new Rows(this))
    , m_table(new TSqlTableView(m_rows))
    , m_print(MakeStartButton(text::PrintPasswordSheetCommand, [this] { Print(); }))
    , m_printer(QStringLiteral("PasswordSheet"), [](const PasswordSheet& sheet, const std::stop_token& stop) {
        try {
            PrintPasswordSheet(sheet, stop);
        } catch (const EAbort&) { // the user didn't wait for the print server
        } catch (const Exception& error) {
            // No message when the worker is being stopped, as the error may come just from that.
            if (!stop.stop_requested())
                ShowMessage(error.Message(), MessageKind::Error);
        }
    })
{
    constexpr int kMargin = 16;
    setWindowTitle(Text(text::PasswordsOfPatientDiscs));
    m_table->setSelectionMode(QAbstractItemView::SingleSelection);
    m_table->verticalHeader()->hide();
    m_table->horizontalHeader()->setStretchLastSection(true);
    m_table->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(m_table, &QWidget::customContextMenuRequested, this, &TPasswordListForm::ShowMenu);

    auto* settings = new QPushButton(Text(text::SettingsCommand));
    auto* close = new QPushButton(Text(text::Close));
    auto* buttons = new QHBoxLayout;
    buttons->addWidget(settings);
    buttons->addStretch();
    buttons->addWidget(m_print);
    buttons->addWidget(close);
    for (QPushButton* button : {settings, close})
        button->setAutoDefault(false);
    connect(settings, &QPushButton::clicked, this, [this] { Guarded([this] { SetUpSheetPrinter(this); }); });
    connect(close, &QPushButton::clicked, this, &QDialog::close);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(kMargin, kMargin, kMargin, kMargin);
    layout->setSpacing(kMargin);
    layout->addWidget(m_table);
    layout->addLayout(buttons);
    ResizeToTexts(*this, {900, 570});
}

void TPasswordListForm::showEvent(QShowEvent* event)
{
    QDialog::showEvent(event);
    // The window is there before the database has answered.
    QMetaObject::invokeMethod(
        this, [this] { Guarded([this] { Refresh(); }); }, Qt::QueuedConnection);
}

void TPasswordListForm::Refresh()
{
    // Finds a column's title by its place in the query: "mediumname" is column 1 and gets
    // kTitles[1]. A name that isn't found stands for itself.
    m_rows->SetTitles([this](const QString& name) {
        for (int column = 0; column < m_rows->columnCount(); ++column)
            if (m_rows->GetColumnName(column) == name)
                return Text(kTitles[column]);
        return name;
    });
    // Stays disabled if the query below raises.
    m_print->setEnabled(false);
    // Deleted records are left out. With the newest first, the row selected below is the disc made
    // last.
    m_rows->Open({.statement = QStringLiteral("SELECT insertdate, mediumname, patientname, birthdate, "
                                              "passwordtext FROM patcdpassword WHERE isdeleted = 0 "
                                              "ORDER BY insertdate DESC"),
        .database = MultiDatabaseConfig().GetStandardDatabase().databaseFilepath});
    for (int column = 0; column < m_rows->columnCount(); ++column)
        m_table->setColumnWidth(column, int(kWidths[column] * GetTextScale(*this)));
    m_print->setEnabled(m_rows->rowCount() > 0);
    // Does nothing when the list is empty; printing is disabled then.
    m_table->selectRow(0);
}

// Prints the current row, for the button and the menu alike. The sheet is complete before it is
// queued, so a later Refresh can't change what is printed.
void TPasswordListForm::Print()
{
    if (const QModelIndex current = m_table->currentIndex(); current.isValid())
        m_printer.Enqueue(m_rows->GetSheet(current.row()));
}

void TPasswordListForm::ShowMenu(QPoint place)
{
    QMenu menu;
    QAction* print = menu.addAction(Text(text::PrintPasswordSheetCommand));
    // A click below the last row hits no disc, so the command is disabled there even if a row is
    // still selected.
    print->setEnabled(m_table->indexAt(place).isValid());
    connect(print, &QAction::triggered, this, [this] { Guarded([this] { Print(); }); });
    // A table reports the place relative to its viewport, without the headers, so it must be
    // mapped from there.
    menu.exec(m_table->viewport()->mapToGlobal(place));
}

void ShowPasswordList(QWidget* parent)
{
    static QPointer<TPasswordListForm> form;
    if (!form)
        form = new TPasswordListForm(parent);
    form->hide(); // hidden first, since the window reads the list whenever it is shown
    ShowFor(parent, *form);
}
