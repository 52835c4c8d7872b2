#pragma once

#include "frame/pages/ConfigPage.h"
#include "frame/pages/PageRow.h"

#include <QDialog>

class QLabel;
class QPushButton;
class QScrollArea;
class QSplitter;
class QTreeWidget;
class QTreeWidgetItem;

// The configuration: a tree of pages, and beside it the one that is chosen. It is left only when its changes
// are saved or given up.
class TConfigurationForm : public QDialog
{
    Q_OBJECT
public:
    explicit TConfigurationForm(QWidget* parent = nullptr);
    ~TConfigurationForm() override;

    // False when there is no such page, or the current one stays.
    bool SelectPage(const QString& name);
    TConfigPage* GetPage() const { return m_page; } // null at first

    void reject() override;

protected:
    void changeEvent(QEvent* event) override;

private:
    QWidget* MakeHeader();
    QLayout* MakeButtons();
    void FitToFont();
    void FillTree();
    void ItemChosen(QTreeWidgetItem* item);
    void ShowPage(const PageRow& row);
    void UpdateButtons();
    void OpenFile() const;

    QSplitter* const m_splitter;
    QTreeWidget* const m_tree;
    QLabel* const m_title;
    QPushButton* const m_file;
    QScrollArea* const m_area;
    QPushButton* const m_save;
    QPushButton* const m_cancel;
    QPushButton* const m_defaults;
    QTreeWidgetItem* m_item = nullptr; // of the current page
    TConfigPage* m_page = nullptr;
};
