/*
 * Lists the deletions recorded in the table deletelog and writes the rows on display to a text
 * file. Update turns the period and the kind of deletion into conditions, opens the query in
 * m_rows behind the table, and keeps the same conditions as words in m_constraints. Export reads
 * the remaining rows and writes them with those words, so it describes the last Update and not
 * what the controls have been set to since.
 */
#include "browser/tools/DBDeleteLogForm.h"

#include "browser/BrowserTexts.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/DateField.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/Viewer.h"
#include "platform/Crc32.h"
#include "platform/DataFolder.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDesktopServices>
#include <QHBoxLayout>
#include <QHeaderView>
#include <QPushButton>
#include <QUrl>

namespace {

struct Column
{
    const char* name;
    const char* title; // null: the column isn't shown
    int width = 0;     // characters in the exported list
};
// The order here is the order of the fields in an exported line. A title makes a column both
// visible and exported; those without one are hidden.
constexpr Column kColumns[] = {
    {"ID", "ID", 7},
    {"INSERTDATE", "Date", 18},
    {"PATIENTNAME", "Patientname", 27},
    {"PATIENTID", "PatientID", 13},
    {"STUDYINSTANCEUID", nullptr},
    {"SERIESINSTANCEUID", nullptr},
    {"SOPINSTANCEUID", nullptr},
    {"MANUALLYDELETED", "Manual", 1},
    {"INSTANCECOUNT", nullptr},
    {"INFO", "Info", 36},
    {"MACHINENAME", "Computer", 16},
    {"USERNAME", "User", 16},
};

const Column* FindColumn(const QString& name)
{
    const auto found = std::ranges::find_if(kColumns, [&](const Column& column) {
        return name.compare(QLatin1String(column.name), Qt::CaseInsensitive) == 0;
    });
    // Null for a column that isn't in the list, which Update then hides.
    return found == std::end(kColumns) ? nullptr : found;
}

// Adds a checksum, by which whoever gets the list can tell that the line wasn't changed.
QString Sealed(const QString& line)
{
    // Eight hexadecimal digits with leading zeros: a sum of 0x1A2B is written as 00001A2B.
    const QString sum = QStringLiteral("%1").arg(Crc32Text(line), 8, 16, QLatin1Char('0')).toUpper();
    return line + QStringLiteral(" --> ") + sum;
}

}

TDBDeleteLogForm::TDBDeleteLogForm(QWidget* parent)
    : QDialog(parent)
    , m_table(new TSqlTableView(&m_rows))
    , m_hasRange(new QCheckBox(Text(text::Period)))
    , m_from(new TDateField)
    , m_to(new TDateField)
    , m_kind(new QComboBox)
{
    setWindowTitle(Text(text::DeletedData));
    m_kind->addItems({Text(text::AllDeletions), Text(text::DeletedByUsers), Text(text::DeletedByTheProgram)});
    // The dates only count while the period is checked, so they follow its state; both start on
    // today.
    for (TDateField* date : {m_from, m_to}) {
        date->SetDate(QDate::currentDate());
        date->setEnabled(false);
        connect(m_hasRange, &QCheckBox::toggled, date, &QWidget::setEnabled);
    }
    auto* update = new QPushButton(Text(text::Update));
    auto* save = new QPushButton(Text(text::ExportList));
    // Leaves Update as the button that Enter presses.
    save->setAutoDefault(false);
    connect(update, &QPushButton::clicked, this, [this] { Guarded([this] { Update(); }); });
    connect(save, &QPushButton::clicked, this, [this] { Guarded([this] { Export(); }); });

    m_rows.SetTitles([](const QString& name) {
        const Column* column = FindColumn(name);
        return column && column->title ? QString::fromLatin1(column->title) : name;
    });
    auto* controls = new QHBoxLayout;
    for (QWidget* control : {static_cast<QWidget*>(m_hasRange), static_cast<QWidget*>(m_from),
             static_cast<QWidget*>(m_to), static_cast<QWidget*>(m_kind), static_cast<QWidget*>(update)})
        controls->addWidget(control);
    controls->addStretch();
    controls->addWidget(save);
    auto* layout = new QVBoxLayout(this);
    layout->addLayout(controls);
    layout->addWidget(m_table);
    resize(980, 560);
    Guarded([this] { Update(); });
}

void TDBDeleteLogForm::Update()
{
    m_constraints.clear();
    QStringList conditions;
    SqlText text;
    if (m_hasRange->isChecked()) {
        const auto [first, last] = PeriodOf(*m_from, *m_to);
        AddPeriod(text, conditions, QStringLiteral("insertdate"), first, last);
        m_constraints << QStringLiteral("Range between %1 and %2")
                             .arg(DateToDisplayText(first), DateToDisplayText(last));
    }
    // Entry 0 sets no condition, 1 asks for T and 2 for F, so the order must match that of
    // addItems in the constructor.
    if (m_kind->currentIndex() > 0) {
        const bool isManual = m_kind->currentIndex() == 1;
        conditions << QStringLiteral("(manuallydeleted = '%1')").arg(isManual ? u'T' : u'F');
        m_constraints << (isManual ? QStringLiteral("only manually deleted")
                                   : QStringLiteral("only automatically deleted"));
    }
    text.statement = QStringLiteral("SELECT * FROM deletelog");
    if (!conditions.isEmpty())
        text.statement += QStringLiteral(" WHERE ") + conditions.join(QStringLiteral(" AND "));
    m_rows.Open(text);
    for (int column = 0; column < m_rows.columnCount(); ++column) {
        const Column* known = FindColumn(m_rows.GetColumnName(column));
        m_table->setColumnHidden(column, !known || !known->title);
        // Room for 5 more characters and at least 9 in all: Manual with 1 gets 9, Info with 36
        // gets 41.
        if (known && known->title)
            m_table->setColumnWidth(column, std::max(known->width + 5, 9) * fontMetrics().averageCharWidth());
    }
}

void TDBDeleteLogForm::Export()
{
    // The model may have read only part of the rows, and rowCount counts just those; without this
    // the file and its RecordCount could fall short.
    m_rows.ReadAll();
    QStringList lines;
    // The list is headed by the title of the first viewer window; without a window that line is
    // left out.
    if (const auto windows = GetViewerWindows(); windows->GetCount() > 0)
        lines << Sealed(windows->GetWindow(0)->GetWidget()->windowTitle());
    lines << Sealed(QStringLiteral("Date: ") + SqlValueText(QDateTime::currentDateTime())) << QString()
          << Sealed(QStringLiteral("Constraints: ")
                 + (m_constraints.isEmpty() ? QStringLiteral("None")
                                            : m_constraints.join(QStringLiteral(" / "))))
          << QString();
    for (int row = 0; row < m_rows.rowCount(); ++row) {
        QStringList fields;
        // Shorter values are padded so that the fields line up; longer ones aren't cut and move
        // the rest of the line to the right.
        for (const Column& column : kColumns)
            if (column.title)
                fields << SqlValueText(m_rows.GetValue(row, QLatin1String(column.name)))
                              .leftJustified(column.width);
        // Each line has its own sum, so a mismatch shows which line it is in. Blank lines have
        // none.
        lines << Sealed(fields.join(u' '));
    }
    lines << QString() << Sealed(QStringLiteral("RecordCount = %1").arg(m_rows.rowCount()));

    const QString file = DataPath(kLogFolder) + QStringLiteral("/DBDeleteLog.txt");
    WriteTextFile(file, lines);
    if (AskYesNo(QStringLiteral("%1 %2\n%3").arg(Text(text::ListWritten), file, Text(text::OpenItNow))))
        QDesktopServices::openUrl(QUrl::fromLocalFile(file));
}
