/*
 * Searches the older database and shows its patients or studies in a flat list. A change of any
 * control restarts m_typing, and when that runs out, Search copies the choices into a request. A
 * thread then runs Read, which asks FindColumns for the columns, builds the statement and collects
 * the rows as text. The result goes back to the main thread, where Show displays it, unless a
 * later search has begun. Widgets and m_searches are used in the main thread only.
 */
#include "browser/query/OldPatientsPage.h"

#include "browser/BrowserTexts.h"
#include "database/connection/SqlQuery.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/DatabasePreferences.h"
#include "platform/MainThread.h"

#include <QComboBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPointer>
#include <QRadioButton>
#include <QTreeWidget>

namespace {

using namespace std::chrono_literals;

// Each keystroke starts this wait anew, so a name typed without a pause costs one search.
constexpr auto kTypingRest = 300ms;
constexpr std::size_t kMostRows = 5000;

// The places match the entries that the constructor adds to m_filter, so both have to change
// together.
constexpr const char* kFilters[] = {
    "", "(ISDN = 1)", "(Status1 = 1)", "(Status1 <> 0)", "(Status1 = 1)", "(Status = 1)", "(Status < 1)"};

QString ValueText(const QVariant& value)
{
    // A time of day is dropped here: a column with date and time shows the date only.
    if (value.typeId() == QMetaType::QDateTime || value.typeId() == QMetaType::QDate)
        return DateToDisplayText(value.toDate());
    // Firebird pads CHAR columns with blanks, which would otherwise show up in the list.
    return value.toString().trimmed();
}

// Many databases of that time don't say in which character set their texts are. It is that of their
// computers, Windows-1252.
OldColumns FindColumns(const IConnection& connection, const OldListRequest& request)
{
    // Reads the system tables of Firebird, where types 14 and 37 are CHAR and VARCHAR and
    // character set 0 is NONE; such columns are flagged by the last value. Sorting by table puts
    // the columns of DICPAT before those of DICSTUD, each in the order of its table.
    TSqlQuery query(connection,
        "SELECT TRIM(c.rdb$relation_name), TRIM(c.rdb$field_name), "
        "f.rdb$field_length, IIF(f.rdb$field_type IN (14, 37) AND f.rdb$character_set_id = 0, 1, 0) "
        "FROM rdb$relation_fields c JOIN rdb$fields f ON f.rdb$field_name = c.rdb$field_source "
        "WHERE c.rdb$relation_name IN ('DICPAT', :studies) ORDER BY c.rdb$relation_name, "
        "c.rdb$field_position");
    query.Bind("studies", request.hasStudies ? "DICSTUD" : "").Exec();
    OldColumns columns;
    QStringList shown;
    while (query.Next()) {
        const QString name = query.GetText(1);
        // Quotes allow names with lower case or special characters; a quote within a name is
        // doubled.
        const QString quoted = u'"' + QString(name).replace(u'"', QStringLiteral("\"\"")) + u'"';
        QString column = query.GetText(0) + u'.' + quoted;
        // In character set NONE a character is one byte, so the length of the field is enough for
        // the cast. A NAME of 40 becomes CAST(DICPAT."NAME" AS VARCHAR(40) CHARACTER SET WIN1252).
        if (query.GetInt(3) == 1)
            column =
                QStringLiteral("CAST(%1 AS VARCHAR(%2) CHARACTER SET WIN1252)").arg(column, query.GetText(2));
        // The search by name has to use the cast too, so that UPPER knows the umlauts and accents
        // of the column.
        if (query.GetText(0) == QLatin1String("DICPAT") && name == QLatin1String("NAME"))
            columns.name = column;
        // The alias keeps the column's own name, which Read takes as the heading; a cast would
        // lose it.
        shown << column + QStringLiteral(" AS ") + quoted;
    }
    // When no columns are found, the defaults of OldColumns stay, and the statement selects "*".
    if (!shown.isEmpty())
        columns.shown = shown.join(QStringLiteral(", "));
    return columns;
}

}

// Builds the text only; whoever runs it must bind ":Name" exactly when request.name isn't empty.
// The filter must be a place in kFilters, and the ordering 0, 1 or 2. With studies, filter 1,
// ordering 0 and a name, the conditions are the join, the name and (ISDN = 1), and the order is
// DICPAT.NAME,DICSTUD.DATUM,DICSTUD.ZEIT.
QString MakeOldListStatement(const OldListRequest& request, const OldColumns& columns)
{
    QStringList conditions;
    // This joins the two tables, so a patient without studies isn't listed here.
    if (request.hasStudies)
        conditions << QStringLiteral("(DICPAT.PATNR = DICSTUD.PATNR)");
    if (!request.name.isEmpty())
        conditions << QStringLiteral("(UPPER(%1) LIKE :Name)").arg(columns.name);
    if (request.filter > 0)
        conditions << QLatin1String(kFilters[request.filter]);
    QStringList order;
    if (request.ordering == 0)
        order << QStringLiteral("DICPAT.NAME");
    if (request.ordering == 1)
        order << QStringLiteral("DICPAT.ID");
    // With studies, the order by date comes from the columns of DICSTUD below, which also sort the
    // studies within each patient for the other orderings.
    if (request.ordering == 2 && !request.hasStudies)
        order << QStringLiteral("DICPAT.DATUM");
    if (request.hasStudies)
        order << QStringLiteral("DICSTUD.DATUM") << QStringLiteral("DICSTUD.ZEIT");

    QString statement = QStringLiteral("SELECT %1 FROM DICPAT").arg(columns.shown);
    if (request.hasStudies)
        statement += QStringLiteral(", DICSTUD");
    if (!conditions.isEmpty())
        statement += QStringLiteral(" WHERE ") + conditions.join(QStringLiteral(" AND "));
    return statement + QStringLiteral(" ORDER BY ") + order.join(u',');
}

TOldPatientsPage::TOldPatientsPage(const QString& databaseFile, QWidget* parent)
    : TQueryPage(parent)
    , m_databaseFile(databaseFile)
{
    m_name = new QLineEdit;
    m_name->setPlaceholderText(Text(text::LastName));
    m_name->setClearButtonEnabled(true);
    m_filter = new QComboBox;
    m_filter->addItems({Text(text::All), QStringLiteral("ISDN"), Text(text::Archived),
        Text(text::NotArchived), Text(text::ReceivedByDicom), Text(text::StudyOpen), Text(text::Closed)});
    m_ordering = new QComboBox;
    m_ordering->addItems({Text(text::PatientName), Text(text::PatientIDOfPatient), Text(text::DateOrder)});
    auto* patients = new QRadioButton(Text(text::Patients));
    patients->setChecked(true);
    m_studies = new QRadioButton(Text(text::StudiesHeading));
    m_state = new QLabel;
    m_state->setTextFormat(Qt::PlainText);
    m_list = new QTreeWidget;
    m_list->setRootIsDecorated(false);
    m_list->setUniformRowHeights(true);
    m_list->setAllColumnsShowFocus(true);
    m_list->setSelectionMode(QAbstractItemView::ExtendedSelection);

    auto* top = new QHBoxLayout;
    for (QWidget* widget : std::initializer_list<QWidget*>{m_name, m_filter, m_ordering, patients, m_studies})
        top->addWidget(widget);
    top->addStretch();
    top->addWidget(m_state);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addLayout(top);
    layout->addWidget(m_list, 1);

    m_typing.setSingleShot(true);
    m_typing.setInterval(kTypingRest);
    connect(&m_typing, &QTimer::timeout, this, &TOldPatientsPage::Search);
    // The signals are connected after the controls are filled, so building the page doesn't start
    // a search.
    const auto later = [this] { m_typing.start(); };
    connect(m_name, &QLineEdit::textChanged, this, later);
    connect(m_filter, &QComboBox::currentIndexChanged, this, later);
    connect(m_ordering, &QComboBox::currentIndexChanged, this, later);
    // One of the two radio buttons is enough: choosing the other one switches this one off, which
    // toggles it as well.
    connect(m_studies, &QRadioButton::toggled, this, later);
}

void TOldPatientsPage::Search()
{
    // The controls are read here, before the thread starts, because widgets may only be used in
    // the main thread.
    const OldListRequest request{m_studies->isChecked(), m_filter->currentIndex(), m_ordering->currentIndex(),
        m_name->text().trimmed()};
    m_threads.Start(QStringLiteral("old patients"),
        [self = QPointer(this), file = m_databaseFile, request, number = ++m_searches](std::stop_token) {
            // Read runs here, in the worker thread, while the capture is made; only the finished
            // rows travel to the main thread.
            RunInMainThread([self, rows = Read(file, request), number] {
                // A slow answer may come after a newer one. If search 1 ends after search 2 has
                // begun, m_searches is 2 and its rows are dropped.
                if (self && self->m_searches == number)
                    self->Show(rows);
            });
        });
}

// Being static, it can't touch the page, which may be gone by now. Errors don't leave it: they
// come back as the text in problem, together with any rows read before.
TOldPatientsPage::Rows TOldPatientsPage::Read(const QString& databaseFile, const OldListRequest& request)
{
    Rows rows;
    try {
        // The older database gets a connection of its own: those of the pool would add the tables that they
        // miss there.
        const auto connection = std::make_shared<TViewerDM2>(
            databaseFile, DatabaseAccount{DBPreferences().Username, DBPreferences().Password});
        TSqlQuery query(connection, MakeOldListStatement(request, FindColumns(connection, request)));
        // The same test as in MakeOldListStatement, as the parameter exists only then. The name is
        // put in upper case to match UPPER in the statement, and "%" lets it be a beginning.
        if (!request.name.isEmpty())
            query.Bind("Name", DbUpper(request.name) + u'%');
        query.Exec();
        for (int column = 0; column < query.GetColumnCount(); ++column)
            rows.columns << query.GetColumnName(column);
        // The limit is tested first, so no further row is fetched once the list is full.
        while (rows.values.size() < kMostRows && query.Next()) {
            QStringList values;
            for (int column = 0; column < rows.columns.size(); ++column)
                values << ValueText(query.GetValue(column));
            rows.values.push_back(values);
        }
    } catch (const std::exception& error) {
        rows.problem = QString::fromUtf8(error.what());
    }
    return rows;
}

void TOldPatientsPage::Show(const Rows& rows)
{
    m_list->clear();
    m_list->setHeaderLabels(rows.columns);
    QList<QTreeWidgetItem*> items;
    for (const QStringList& values : rows.values)
        items << new QTreeWidgetItem(values);
    // Adding all the items in one call spares the tree an update for each row. The tree owns them
    // from here on.
    m_list->addTopLevelItems(items);
    const QString count = QString::number(rows.values.size());
    // A problem takes the place of the count. Otherwise 120 rows show "(120)", and a list that
    // reached the limit shows "(> 5000)".
    m_state->setText(!rows.problem.isEmpty() ? rows.problem
            : rows.values.size() < kMostRows ? QStringLiteral("(%1)").arg(count)
                                             : QStringLiteral("(> %1)").arg(count));
}
