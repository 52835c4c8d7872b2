// The patients and studies that the older product left in its own database.
#pragma once

#include "browser/query/QueryPage.h"
#include "browser/sources/SourceThreads.h"

#include <QTimer>

class QLabel;
class QLineEdit;
class QRadioButton;
class QTreeWidget;

struct OldListRequest
{
    bool hasStudies = false; // one row a study, else one a patient
    int filter = 0;          // filter and ordering are places in the lists of choices
    int ordering = 0;
    QString name = {}; // the beginning of the patient's name
};

struct OldColumns
{
    QString shown = QStringLiteral("*");
    QString name = QStringLiteral("DICPAT.NAME");
};

// The name is bound as ":Name".
QString MakeOldListStatement(const OldListRequest& request, const OldColumns& columns = {});

class TOldPatientsPage : public TQueryPage
{
    Q_OBJECT
public:
    explicit TOldPatientsPage(const QString& databaseFile, QWidget* parent = nullptr);

    void Open() override { Search(); }
    void Search() override;

private:
    struct Rows
    {
        QStringList columns;
        std::vector<QStringList> values;
        QString problem;
    };
    static Rows Read(const QString& databaseFile, const OldListRequest& request);
    void Show(const Rows& rows);

    const QString m_databaseFile;
    QLineEdit* m_name;
    QComboBox* m_filter;
    QComboBox* m_ordering;
    QRadioButton* m_studies;
    QTreeWidget* m_list;
    QLabel* m_state;
    QTimer m_typing;
    int m_searches = 0; // counts the searches: only the answer to the last one is shown
    TSourceThreads m_threads;
};
