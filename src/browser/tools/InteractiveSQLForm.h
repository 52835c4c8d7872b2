// The console in which service looks into the image database.
#pragma once

#include "browser/tools/SqlScript.h"
#include "browser/tools/SqlTable.h"

#include <QDialog>

class QComboBox;
class QLabel;
class QMenu;
class QPlainTextEdit;
class QTabWidget;
class QToolBar;
class QTreeWidget;
class QTreeWidgetItem;

// Asks for the values of parameters. Nothing when the user gave up.
std::optional<std::vector<std::pair<QString, QVariant>>> AskSqlParameters(
    const QStringList& names, QWidget* parent);

class TInteractiveSQLForm : public QDialog
{
    Q_OBJECT
public:
    explicit TInteractiveSQLForm(QWidget* parent = nullptr);

private:
    QWidget* MakeResultPage();
    QWidget* MakeTestPage();
    QToolBar* MakeTools();
    void FillScripts();

    void Execute();
    void RunQuery(const QString& statement);
    void RunStatement(const QString& statement);
    bool Unlock(const QString& statement);
    void LoadScript();
    void SaveScript();
    void RunTests();
    void RunTest(QTreeWidgetItem& item, const TSQLScript& script);
    void ShowState(const QString& state, const QString& rows, qint64 milliseconds);

    TSqlTableModel m_rows;
    TSqlTableView* m_table;
    QTabWidget* m_pages;
    QPlainTextEdit* m_editor;
    QLabel* m_place;
    QLabel* m_state;
    QComboBox* m_scriptChoice;
    QMenu* m_scriptMenu;
    QTreeWidget* m_tests;
    std::vector<TSQLScript> m_scripts;
};
