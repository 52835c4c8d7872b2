#include "browser/tools/RJournalListForm.h"

#include "browser/BrowserTexts.h"
#include "database/records/RJournal.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/DateField.h"
#include "platform/DataFolder.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFileDialog>
#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>

namespace {

struct Column
{
    const char* name;
    text::Number title;
};
constexpr Column kColumns[] = {{"lastname", text::LastName}, {"firstname", text::FirstName},
    {"sex", text::SexOfPatient}, {"pregnant", text::Pregnant}, {"birthdate", text::DateOfBirth},
    {"patientid", text::PatientIDOfPatient}, {"recordtime", text::RecordTime}, {"recorddate", text::Date},
    {"body", text::ExposedBodyPart}, {"recordposition", text::ViewPosition}, {"comment", text::Comment},
    {"thickness", text::BodyPartThickness}, {"ma", text::MA}, {"kv", text::KV},
    {"duration", text::DurationInMs}, {"dose", text::Dose}, {"visum", text::Signature},
    {"quality", text::ImageQuality}, {"doseproduct", text::DoseProduct},
    {"doseindicator", text::DoseIndicator}};

// A column of the exported file, with its name there.
struct Exported
{
    const char* name;
    const char* title;
    const char* end = ";"; // the separator that readers of these files expect
};
constexpr Exported kExported[] = {{"lastname", "Name"}, {"firstname", "Vorname"}, {"birthdate", "Geburt"},
    {"patientid", "ID", "; "}, {"recordtime", "Zeit"}, {"recorddate", "Datum"}, {"body", "Organ"},
    {"recordposition", "Aufnahmestellung"}, {"thickness", "Objektdicke"}, {"ma", "mA"}, {"kv", "kV"},
    {"duration", "Dauer der Aufnahme (msec)"}, {"visum", "Visum"}, {"quality", "Bildqualität", "; "},
    {"comment", "Bemerkung", "; "}, {"doseindicator", "Doseindicator", "; "}, {"dose", "Dose", "; "}};

// Puts a value in quotes that would end a column or a line early.
QString Field(QString value)
{
    if (!value.contains(u';') && !value.contains(u'"') && !value.contains(u'\n'))
        return value;
    return u'"' + value.replace(u'"', QStringLiteral("\"\"")) + u'"';
}

}

TRJournalListForm::TRJournalListForm(QWidget* parent)
    : QDialog(parent)
    , m_table(new TSqlTableView(&m_rows))
    , m_body(new QComboBox)
    , m_hasRange(new QCheckBox(Text(text::OnlyThisPeriod)))
    , m_from(new TDateField)
    , m_to(new TDateField)
    , m_count(new QLabel)
    , m_export(new QPushButton(Text(text::ExportList)))
{
    setWindowTitle(Text(text::ExposureJournal));
    m_rows.SetTitles([](const QString& name) {
        const auto found = std::ranges::find_if(kColumns, [&](const Column& column) {
            return name.compare(QLatin1String(column.name), Qt::CaseInsensitive) == 0;
        });
        return found == std::end(kColumns) ? name : Text(found->title);
    });
    m_body->addItem(Text(text::AllDeletions));
    Guarded([this] { m_body->addItems(TRJournal::GetBodyParts()); });
    const auto update = [this] { Guarded([this] { Update(); }); };
    connect(m_body, &QComboBox::currentIndexChanged, this, update);
    m_from->SetDate(QDate::currentDate().addDays(-30));
    m_to->SetDate(QDate::currentDate());
    for (TDateField* date : {m_from, m_to}) {
        date->setEnabled(false);
        connect(m_hasRange, &QCheckBox::toggled, date, &QWidget::setEnabled);
        connect(date, &TDateField::DateEdited, this, update);
    }
    connect(m_hasRange, &QCheckBox::toggled, this, update); // the dates tell nothing before they are enabled
    m_export->setAutoDefault(false);
    connect(m_export, &QPushButton::clicked, this, [this] { Guarded([this] { Export(); }); });
    connect(&m_rows, &TSqlTableModel::RowsRead, this, &TRJournalListForm::UpdateCount);

    auto* controls = new QHBoxLayout;
    controls->addWidget(new QLabel(Text(text::ExposedBodyPart)));
    for (QWidget* control : {static_cast<QWidget*>(m_body), static_cast<QWidget*>(m_hasRange),
             static_cast<QWidget*>(m_from), static_cast<QWidget*>(m_to)})
        controls->addWidget(control);
    controls->addStretch();
    controls->addWidget(m_count);
    controls->addWidget(m_export);
    auto* layout = new QVBoxLayout(this);
    layout->addLayout(controls);
    layout->addWidget(m_table);
    resize(1100, 560);
    update();
}

void TRJournalListForm::Update()
{
    QStringList columns;
    for (const Column& column : kColumns)
        columns << QLatin1String(column.name);
    SqlText text{QStringLiteral("SELECT %1 FROM journal").arg(columns.join(QStringLiteral(", ")))};
    QStringList conditions;
    if (m_body->currentIndex() > 0) {
        conditions << QStringLiteral("body = :body");
        text.values.emplace_back(QStringLiteral("body"), m_body->currentText());
    }
    if (m_hasRange->isChecked()) {
        const auto [first, last] = PeriodOf(*m_from, *m_to);
        AddPeriod(text, conditions, QStringLiteral("recorddate"), first, last);
    }
    if (!conditions.isEmpty())
        text.statement += QStringLiteral(" WHERE ") + conditions.join(QStringLiteral(" AND "));
    m_rows.Open(text);
}

void TRJournalListForm::UpdateCount()
{
    const int rows = m_rows.rowCount();
    m_count->setText(
        QStringLiteral("%1%2 %3").arg(rows).arg(m_rows.IsComplete() ? u"" : u"+", Text(text::Entries)));
    m_export->setEnabled(rows > 0);
}

void TRJournalListForm::Export()
{
    const QString file = QFileDialog::getSaveFileName(this, Text(text::ExportList),
        GetExeDir() + QStringLiteral("Journal.txt"), QStringLiteral("Text (*.txt)"));
    if (file.isEmpty())
        return;
    m_rows.ReadAll();
    QString titles;
    for (const Exported& column : kExported)
        titles += QString::fromUtf8(column.title) + u';';
    QStringList lines{titles};
    for (int row = 0; row < m_rows.rowCount(); ++row) {
        QString line;
        for (const Exported& column : kExported)
            line += Field(SqlValueText(m_rows.GetValue(row, QLatin1String(column.name))))
                + QLatin1String(column.end);
        lines << line;
    }
    try {
        WriteTextFile(file, lines);
    } catch (const Exception& error) {
        throw Exception(Text(text::FileNotWritten).arg(error.Message()));
    }
}
