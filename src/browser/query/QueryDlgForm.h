// The patient list of a viewer window: finds studies in the image database, on other DICOM nodes and on
// discs, and opens them in that window.
#pragma once

#include "foundation/texts/TextNumbers.h"
#include "frame/config/ConfigBase.h"

#include <QDialog>

class IViewerWindow;
class QLabel;
class QPushButton;
class QStackedWidget;
class QTabBar;
class QToolButton;
class TDatabasePage;
class TDiscPage;
class TQueryPage;
class TSearchFields;
class TStudyPage;
enum class FieldSet;

class TQueryDlgForm : public QDialog, private IConfigChangeNotification
{
    Q_OBJECT
public:
    // Without a parent it doesn't stay above its window.
    TQueryDlgForm(IViewerWindow& window, QWidget* parent);
    ~TQueryDlgForm() override;

    void BringToFront();
    void ShowAndSearch();
    void ShowDisc();

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    QWidget* MakeTop();
    QWidget* MakeFields();
    QToolButton* MakeFieldsMenu();
    void AddPage(TQueryPage& page, const QString& caption);
    void AddStudyPage(TStudyPage& page, text::Number caption);

    void ConfigurationChanged(TConfigBase& sender, const QString& key) override;
    void ApplySettings();

    TQueryPage& GetPage() const; // the page that is shown
    void TurnTo(int index);
    void ShowFields(FieldSet set);
    void ShowStatus(const QString& text);
    bool HasUserTurnedFrom(const TStudyPage& page) const;

    QTabBar* m_tabs;
    QStackedWidget* m_choices; // one for each page, as in the stack
    TSearchFields* m_fields;
    QPushButton* m_clear;
    QStackedWidget* m_stack;
    QLabel* m_status;
    std::vector<TQueryPage*> m_pages; // in the order of their tabs
    TDatabasePage* m_database;
    TDiscPage* m_disc;
    std::vector<Subscription> m_subscriptions;
};
