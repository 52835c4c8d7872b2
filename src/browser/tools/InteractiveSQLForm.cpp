/*
 * Runs SQL that the user types or takes from a script, and shows its rows or their count. Execute
 * strips the comments and sorts the statement: queries go to RunQuery and fill m_rows behind the
 * table, while whatever may change data needs Unlock before RunStatement runs it in m_thread. The
 * scripts in m_scripts feed the choice, the menu and the list of tests; tests run queries only,
 * one after another, and count their rows. Errors of a statement end in the state line and a
 * message, those of a test in its result column.
 */
#include "browser/tools/InteractiveSQLForm.h"

#include "browser/BrowserTexts.h"
#include "database/connection/DataBaseError.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "foundation/dicom/Dictionary.h"
#include "foundation/files/SaveFile.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/users/PasswordHash.h"
#include "frame/users/UserAccounts.h"
#include "platform/DataFolder.h"

#include <QApplication>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QElapsedTimer>
#include <QFileDialog>
#include <QFontDatabase>
#include <QFormLayout>
#include <QInputDialog>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QSplitter>
#include <QSqlError>
#include <QToolBar>
#include <QToolButton>
#include <QTreeWidget>
#include <QVBoxLayout>

namespace {

QString ScriptFolder()
{
    return DataPath(QStringLiteral("SQLScripts"));
}

// The title of a column. Columns with attributes have the names of the dictionary.
QString TitleOf(const QString& column)
{
    // A name without TAG is kept. One such as TAG00400001 is parsed and looked up in the
    // dictionary; if it can't be parsed the title says so, and if the dictionary has no name for
    // it the column name stays.
    if (!column.contains(QLatin1String("TAG"), Qt::CaseInsensitive))
        return column;
    const auto tag = ParseTagColumnName(column);
    if (!tag)
        return column + QStringLiteral(" - no Description found");
    const auto entry = DicomDictLookup(*tag);
    return entry && !entry->name.empty() ? QString::fromLatin1(entry->name.data(), entry->name.size())
                                         : column;
}

// Runs a statement without parameters. Colons belong to the statement, as EXECUTE BLOCK has variables of its
// own.
int RunAsItIs(const QString& statement)
{
    const IConnection connection = GetConnection();
    TSqlTransaction transaction(connection);
    QSqlQuery query(connection->GetSQLConnection());
    // exec with the text runs it directly, without a prepare that would look for placeholders. On
    // failure the exception leaves before Commit.
    if (!query.exec(statement))
        throw EDataBaseError(query.lastError().databaseText());
    const int rows = query.numRowsAffected();
    transaction.Commit();
    // Qt answers -1 when the number of rows isn't known, which becomes 0 here.
    return std::max(rows, 0);
}

// Shows the wait cursor for the life of the object, also when an exception ends the block. Each
// set needs exactly one restore, hence no copies.
class WaitCursor
{
public:
    WaitCursor() { QApplication::setOverrideCursor(Qt::WaitCursor); }
    ~WaitCursor() { QApplication::restoreOverrideCursor(); }
    WaitCursor(const WaitCursor&) = delete;
    WaitCursor& operator=(const WaitCursor&) = delete;
};

}

std::optional<std::vector<std::pair<QString, QVariant>>> AskSqlParameters(
    const QStringList& names, QWidget* parent)
{
    // No names give an empty vector without a dialog, and Cancel gives no value at all; callers go
    // on after the first and stop after the second. Values are texts in the order of the names.
    std::vector<std::pair<QString, QVariant>> values;
    if (names.isEmpty())
        return values;
    QDialog dialog(parent);
    dialog.setWindowTitle(QStringLiteral("SQL parameters"));
    auto* form = new QFormLayout(&dialog);
    std::vector<QLineEdit*> fields;
    for (const QString& name : names) {
        fields.push_back(new QLineEdit);
        form->addRow(name + u'=', fields.back());
    }
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    form->addRow(buttons);
    QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
    // OK closes the dialog only when no field is empty; else the first empty one gets the focus.
    // The references hold because exec returns before the locals go.
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, [&] {
        for (int i = 0; i < names.size(); ++i)
            if (fields[i]->text().isEmpty()) {
                ShowMessage(QStringLiteral("The parameter \"%1\" has no value.").arg(names[i]),
                    MessageKind::Error, QStringLiteral("SQL parameters"));
                fields[i]->setFocus();
                return;
            }
        dialog.accept();
    });
    if (dialog.exec() != QDialog::Accepted)
        return {};
    for (int i = 0; i < names.size(); ++i)
        values.emplace_back(names[i], fields[i]->text());
    return values;
}

TInteractiveSQLForm::TInteractiveSQLForm(QWidget* parent)
    : QDialog(parent, Qt::Window)
    , m_pages(new QTabWidget)
    , m_scriptChoice(new QComboBox)
    , m_scriptMenu(new QMenu(this))
{
    setWindowTitle(QStringLiteral("Interactive SQL"));
    m_rows.SetTitles(TitleOf);
    m_rows.ShowNull();
    m_pages->addTab(MakeResultPage(), QStringLiteral("SQL Result"));
    m_pages->addTab(MakeTestPage(), QStringLiteral("Tests"));
    auto* layout = new QVBoxLayout(this);
    QToolBar* tools = MakeTools();
    layout->addWidget(tools);
    layout->addWidget(m_pages);
    // The tools work on the editor, so they are off while the tests are shown.
    connect(m_pages, &QTabWidget::currentChanged, tools, [tools](int page) { tools->setEnabled(page == 0); });
    // Comes after MakeTestPage, since it fills m_tests.
    FillScripts();
    resize(1000, 680);
    m_editor->setFocus();
}

QWidget* TInteractiveSQLForm::MakeResultPage()
{
    m_editor = new QPlainTextEdit;
    m_editor->setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
    m_place = new QLabel;
    const auto showPlace = [this] {
        const QTextCursor cursor = m_editor->textCursor();
        m_place->setText(QStringLiteral(" Line %1, column %2")
                             .arg(cursor.blockNumber() + 1)
                             .arg(cursor.positionInBlock() + 1));
    };
    connect(m_editor, &QPlainTextEdit::cursorPositionChanged, this, showPlace);
    showPlace();
    m_table = new TSqlTableView(&m_rows);
    m_state = new QLabel;
    m_state->setTextFormat(Qt::PlainText);

    auto* editor = new QWidget;
    auto* editorLayout = new QVBoxLayout(editor);
    editorLayout->setContentsMargins({});
    editorLayout->addWidget(m_editor);
    editorLayout->addWidget(m_place);
    auto* splitter = new QSplitter(Qt::Vertical);
    splitter->addWidget(editor);
    splitter->addWidget(m_table);
    splitter->setStretchFactor(1, 3);
    auto* page = new QWidget;
    auto* layout = new QVBoxLayout(page);
    layout->addWidget(splitter);
    layout->addWidget(m_state);
    return page;
}

QWidget* TInteractiveSQLForm::MakeTestPage()
{
    m_tests = new QTreeWidget;
    m_tests->setHeaderLabels({QStringLiteral("Test"), QStringLiteral("Start"), QStringLiteral("Stop"),
        QStringLiteral("Duration"), QStringLiteral("Result")});
    m_tests->setRootIsDecorated(false);
    m_tests->setContextMenuPolicy(Qt::ActionsContextMenu);
    // Captured by copy in the actions, since this local is gone when they run.
    const auto checkAll = [this](Qt::CheckState state) {
        for (int i = 0; i < m_tests->topLevelItemCount(); ++i)
            m_tests->topLevelItem(i)->setCheckState(0, state);
    };
    const std::pair<const char*, std::function<void()>> actions[] = {
        {"Select all Tests", [=] { checkAll(Qt::Checked); }},
        {"Deselect all Test", [=] { checkAll(Qt::Unchecked); }},
        {"Run Tests", [this] { Guarded([this] { RunTests(); }); }}};
    for (const auto& [text, run] : actions) {
        auto* action = new QAction(QLatin1String(text), m_tests);
        connect(action, &QAction::triggered, this, run);
        m_tests->addAction(action);
    }
    auto* run = new QPushButton(QStringLiteral("Run Tests"));
    // In a dialog Enter could otherwise press this button.
    run->setAutoDefault(false);
    connect(run, &QPushButton::clicked, this, [this] { Guarded([this] { RunTests(); }); });
    auto* page = new QWidget;
    auto* layout = new QVBoxLayout(page);
    layout->addWidget(m_tests);
    layout->addWidget(run, 0, Qt::AlignLeft);
    return page;
}

QToolBar* TInteractiveSQLForm::MakeTools()
{
    auto* bar = new QToolBar;
    bar->setToolButtonStyle(Qt::ToolButtonTextOnly);
    const auto guarded = [this](
                             std::function<void()> run) { return [run = std::move(run)] { Guarded(run); }; };
    QAction* execute = bar->addAction(QStringLiteral("Execute"), this, guarded([this] { Execute(); }));
    execute->setToolTip(QStringLiteral("Execute SQL Statement (F9)"));
    execute->setShortcut(Qt::Key_F9);
    bar->addSeparator();

    // Makes a slot that puts the statement into the editor, replacing what is there, and runs it
    // like a typed one. Only the pointer is kept, so the text must live as long as the window, as
    // literals do.
    const auto canned = [=, this](const char* statement) {
        return guarded([=, this] {
            m_editor->setPlainText(QLatin1String(statement));
            Execute();
        });
    };
    bar->addAction(Text(text::Patients), this, canned("SELECT * FROM dicpat ORDER BY id"));
    bar->addAction(Text(text::StudiesHeading), this, canned("SELECT * FROM dicstud ORDER BY id"));
    bar->addAction(QStringLiteral("Series"), this, canned("SELECT * FROM dicseries ORDER BY id"));
    bar->addAction(QStringLiteral("SopInstances"), this, canned("SELECT * FROM dicinstance ORDER BY id"));
    auto* worklist = new QToolButton;
    worklist->setText(QStringLiteral("Worklist"));
    worklist->setPopupMode(QToolButton::InstantPopup);
    worklist->setMenu(new QMenu(worklist));
    worklist->menu()->addAction(Text(text::All), this, canned("SELECT * FROM worklist ORDER BY id"));
    // The name after the colon is a parameter, so Execute asks for its value first; UPPER on both
    // sides ignores case.
    worklist->menu()->addAction(QStringLiteral("For ScheduledStationAE"), this,
        canned(
            "SELECT * FROM worklist WHERE UPPER(TAG00400001) = UPPER(:ScheduledStationAETitle) ORDER BY id"));
    bar->addWidget(worklist);
    bar->addSeparator();

    auto* scripts = new QToolButton;
    scripts->setText(QStringLiteral("Scripts"));
    scripts->setPopupMode(QToolButton::InstantPopup);
    scripts->setMenu(m_scriptMenu);
    bar->addWidget(scripts);
    m_scriptChoice->setMinimumContentsLength(24);
    // activated comes only from the user, so setCurrentIndex in FillScripts leaves the editor
    // alone. Items and m_scripts have the same order.
    connect(m_scriptChoice, &QComboBox::activated, this,
        [this](int index) { m_editor->setPlainText(m_scripts.at(index).text); });
    bar->addWidget(m_scriptChoice);
    return bar;
}

void TInteractiveSQLForm::FillScripts()
{
    // Everything below is built anew from m_scripts in its order; the choice and the tests find
    // their script by index, so all must be refilled together.
    m_scripts = LoadSqlScripts(ScriptFolder());
    m_scriptChoice->clear();
    m_scriptMenu->clear();
    m_tests->clear();
    m_scriptMenu->addAction(
        QStringLiteral("Load script"), this, [this] { Guarded([this] { LoadScript(); }); });
    QAction* save = m_scriptMenu->addAction(
        QStringLiteral("Save script"), this, [this] { Guarded([this] { SaveScript(); }); });
    // save is the context of the connection: when clear deletes the action on the next call, the
    // connection goes with it and none pile up.
    connect(m_scriptMenu, &QMenu::aboutToShow, save,
        [this, save] { save->setEnabled(!m_editor->toPlainText().isEmpty()); });
    m_scriptMenu->addAction(QStringLiteral("Read all scripts again"), this, [this] { FillScripts(); });
    m_scriptMenu->addSeparator();
    for (const TSQLScript& script : m_scripts) {
        m_scriptChoice->addItem(script.name);
        m_scriptMenu->addAction(script.name, this, [this, text = script.text] {
            Guarded([&] {
                m_editor->setPlainText(text);
                // Statements that change data wait in the editor until the user executes them.
                if (!MayChangeData(text))
                    Execute();
            });
        });
        auto* item = new QTreeWidgetItem(m_tests, {script.name});
        item->setCheckState(0, Qt::Checked);
        item->setToolTip(0, script.description);
    }
    // Adding the first item selects it; -1 shows that no script is chosen yet.
    m_scriptChoice->setCurrentIndex(-1);
}

void TInteractiveSQLForm::Execute()
{
    // The text without comments decides and is also what runs. A text of nothing but comments is
    // empty here and just closes the table.
    const QString statement = SqlWithoutComments(m_editor->toPlainText());
    if (statement.isEmpty())
        m_rows.Close();
    else if (!MayChangeData(statement))
        RunQuery(statement);
    else if (Unlock(statement))
        RunStatement(statement);
}

void TInteractiveSQLForm::RunQuery(const QString& statement)
{
    // Asked before the clock and the wait cursor start, so the time to type doesn't count.
    const auto values = AskSqlParameters(FindSqlParameters(statement), this);
    if (!values)
        return;
    const WaitCursor cursor;
    m_state->setText(QStringLiteral("Query running ..."));
    QElapsedTimer timer;
    timer.start();
    try {
        m_rows.Open({statement, *values});
        // The table may hold only the first rows so far: with 200 read and more to come, the state
        // shows 200+.
        ShowState(QStringLiteral("Query completed."),
            QString::number(m_rows.rowCount()) + (m_rows.IsComplete() ? QString() : QStringLiteral("+")),
            timer.elapsed());
    } catch (const Exception& error) {
        ShowState(QStringLiteral("Query completed with Errors."), QStringLiteral("0"), timer.elapsed());
        ShowMessage(error.Message(), MessageKind::Error, QStringLiteral("SQL Error"));
    }
}

void TInteractiveSQLForm::RunStatement(const QString& statement)
{
    // Removes the rows of an earlier query, since this statement answers only with a count.
    m_rows.Close();
    const WaitCursor cursor;
    m_state->setText(QStringLiteral("SQL running ..."));
    QElapsedTimer timer;
    timer.start();
    try {
        int rows = 0;
        // Run waits for the thread, so rows can be captured by reference, and it passes on what
        // RunAsItIs raises. Windows are painted meanwhile.
        m_thread.Run([&] { rows = RunAsItIs(statement); });
        ShowState(QStringLiteral("SQL completed."), QString::number(rows), timer.elapsed());
    } catch (const Exception& error) {
        ShowState(QStringLiteral("SQL completed with Errors."), QStringLiteral("0"), timer.elapsed());
        ShowMessage(error.Message(), MessageKind::Error, QStringLiteral("SQL Error"));
    }
}

// The password of an administrator opens the way for one statement.
bool TInteractiveSQLForm::Unlock(const QString& statement)
{
    const auto accounts = GetUserAccounts();
    accounts->Refresh(); // another program may have changed the password
    if (!accounts->HasAdministrator()) {
        ShowMessage(Text(text::NoAdministrator), MessageKind::Warning);
        return false;
    }
    // The first word, up to a blank or line break, becomes the title of both questions: "delete
    // from dicpat" gives DELETE.
    const QString command = statement.section(QRegularExpression(QStringLiteral("\\s")), 0, 0).toUpper();
    if (!AskYesNo(Text(text::StatementChangesData), Answer::No, command))
        return false;
    // Tells a cancelled dialog from an empty password; only the latter goes on to the comparison.
    bool isTyped = false;
    const QString password = QInputDialog::getText(
        this, command, Text(text::AdministratorPassword), QLineEdit::Password, {}, &isTyped);
    if (!isTyped)
        return false;
    // The password of any one administrator will do; users of other groups are passed over even if
    // theirs matches.
    for (int i = 0; i < accounts->GetUserCount(); ++i) {
        const TUser& user = accounts->GetUser(i);
        if (user.group == UserGroup::Administrator && PasswordMatches(password.trimmed(), user.password))
            return true;
    }
    ShowMessage(Text(text::NotAdministratorPassword), MessageKind::Warning);
    return false;
}

void TInteractiveSQLForm::LoadScript()
{
    // Creates the folder if needed, so that the dialog can open in it.
    QDir().mkpath(ScriptFolder());
    const QString name = QFileDialog::getOpenFileName(this, QStringLiteral("Load script"), ScriptFolder(),
        QStringLiteral("SQL (*.sql);;Text (*.txt);;All (*)"));
    if (name.isEmpty())
        return;
    QFile file(name);
    if (!file.open(QFile::ReadOnly))
        throw Exception(file.errorString());
    m_editor->setPlainText(QString::fromUtf8(file.readAll()));
}

void TInteractiveSQLForm::SaveScript()
{
    QDir().mkpath(ScriptFolder());
    QString name = QFileDialog::getSaveFileName(this, QStringLiteral("Save script"), ScriptFolder(),
        QStringLiteral("SQL (*.sql);;Text (*.txt);;All (*)"));
    if (name.isEmpty())
        return;
    if (QFileInfo(name).suffix().isEmpty())
        name += QStringLiteral(".sql");
    SaveFile(name, m_editor->toPlainText().toUtf8());
    // Reads the folder again, so that a script saved there can appear in the menu, the choice and
    // the tests.
    FillScripts();
}

void TInteractiveSQLForm::RunTests()
{
    // Events are handled while a test runs; the disabled pages keep the user from changing checks
    // or scripts. The window itself stays enabled, because it is the parent of the dialog for
    // parameters.
    m_pages->setEnabled(false);
    for (int i = 0; i < m_tests->topLevelItemCount(); ++i)
        for (int column = 1; column < m_tests->columnCount(); ++column)
            m_tests->topLevelItem(i)->setText(column, {});
    // RunTest catches each Exception itself, so a failed test doesn't stop the next ones.
    for (int i = 0; i < m_tests->topLevelItemCount(); ++i)
        RunTest(*m_tests->topLevelItem(i), m_scripts.at(i));
    m_pages->setEnabled(true);
}

void TInteractiveSQLForm::RunTest(QTreeWidgetItem& item, const TSQLScript& script)
{
    // Column 0 holds the name and the check box, so these begin at 1.
    enum Column
    {
        Start = 1,
        Stop,
        Duration,
        Result
    };
    const auto now = [] { return SqlValueText(QDateTime::currentDateTime()); };
    if (item.checkState(0) != Qt::Checked) {
        for (const int column : {Start, Stop, Duration, Result})
            item.setText(column, QStringLiteral("----"));
        return;
    }
    item.setText(Start, now());
    item.setText(Stop, QStringLiteral("Running ..."));
    // Paints the line now: Run handles events only if the work lasts longer than its interval of
    // 20 ms.
    QApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
    double seconds = 0;
    QString result;
    try {
        // Raised within the try, so the refusal lands in the result column, like a cancelled
        // question; seconds is then still 0.
        if (MayChangeData(script.text))
            throw Exception(QStringLiteral("Only queries can be tests."));
        const auto values = AskSqlParameters(FindSqlParameters(script.text), this);
        if (!values)
            throw Exception(QStringLiteral("canceled by User"));
        QElapsedTimer timer;
        timer.start();
        qint64 rows = 0;
        // The connection is taken within the thread that also uses it. All rows are fetched to be
        // counted, and that is part of the measured time.
        m_thread.Run([&] {
            TSqlQuery query(GetConnection(), script.text);
            for (const auto& [name, value] : *values)
                query.BindValue(name, value);
            query.Exec();
            while (query.Next())
                ++rows;
        });
        // 1534 ms become 1.534 s.
        seconds = static_cast<double>(timer.elapsed()) / 1000;
        result = QStringLiteral("%1 rows").arg(rows);
    } catch (const Exception& error) {
        result = error.Message();
    }
    item.setText(Stop, now());
    item.setText(Duration, QStringLiteral("%1 s").arg(seconds));
    item.setText(Result, result);
}

void TInteractiveSQLForm::ShowState(const QString& state, const QString& rows, qint64 milliseconds)
{
    // Rows 12, state "Query completed." and 35 give "Rows: 12    Query completed.    35ms".
    m_state->setText(QStringLiteral("Rows: %1    %2    %3ms").arg(rows, state).arg(milliseconds));
}
