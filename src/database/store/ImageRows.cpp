/*
 * Finds, adds and updates the rows that belong to one image: patient, study, series and the image
 * itself. The columns to fill come from the schema, and ValueOf converts the image's attributes to
 * the type of each column. FindOrAddPlace provides the rows above an image, and AddImage or
 * AddInsteadOf then writes the image's row with the place it returned; UpdateImage renews an
 * existing one. Patients without an ID are told apart by name and date of birth, so
 * FollowBirthDate may move a study to another patient, and callers have to go on with the patient
 * it answers.
 */
#include "database/store/ImageRows.h"

#include "database/connection/Schema.h"
#include "database/records/DBPatient.h"
#include "database/store/ImageSelection.h"
#include "database/store/NamesakeRows.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/texts/DisplayText.h"
#include "interfaces/ImageNames.h"

namespace {

// The highest file number that a series, under the alias ser, has ever used: the greater of the
// number kept in its row and the highest one among its images. If the row keeps 12 and the images
// go up to 9, it is 12, so that the numbers of deleted images aren't given again. A new series has
// 0.
const QString kLastNumber =
    QStringLiteral("MAXVALUE(COALESCE(ser.tag30080048, 0), COALESCE((SELECT FIRST 1 fileext FROM dicinstance "
                   "WHERE dicserid = ser.id ORDER BY dicserid DESC, fileext DESC), 0))");

template <class Convert> QVariant Converted(const QString& text, Convert convert)
{
    try {
        return convert(text);
    } catch (const Exception&) {
        return {}; // no value that the column could hold
    }
}

QVariant DateValue(const QString& text)
{
    // The day is bound as midnight in UTC, so that the machine's time zone has no part in it.
    const QDate date = DicomDateToDate(text);
    return date.isValid() ? QVariant(QDateTime(date, QTime(0, 0), Qt::UTC)) : QVariant();
}

QVariant NumberValue(const QString& text)
{
    // Brings numbers to one form: "007" becomes "7". Text that is empty or no whole number, such
    // as "3A", becomes NULL.
    bool isNumber = false;
    const int number = text.toInt(&isNumber);
    return isNumber ? QVariant(QString::number(number)) : QVariant();
}

QVariant SexValue(const QString& text)
{
    const QString code = SexCode(text);
    return code.isEmpty() ? QVariant() : QVariant(code);
}

QVariant ValueOf(const TDataset& image, DicomTag tag, const SchemaColumn& column)
{
    const QString text = image.GetString(tag);
    // Goes before the column's type, as the sex is reduced to a code and isn't stored as the image
    // has it.
    if (tag == tag::PatientSex)
        return SexValue(text);
    switch (column.type) {
    case ColumnType::Number:
        return NumberValue(text);
    case ColumnType::Time:
        return Converted(text, [](const QString& value) { return TimeToDicomTime(DicomTimeToTime(value)); });
    case ColumnType::Date:
        return Converted(text, DateValue);
    case ColumnType::Integer:
        // Without the check, a missing attribute couldn't be told from a real 0.
        return image.HasValue(tag) ? QVariant(static_cast<int>(image.GetInt(tag))) : QVariant();
    default:
        // A missing text is stored as an empty string, not as NULL, and a long one is cut to the
        // width of the column.
        return text.isNull() ? QStringLiteral("") : CutText(text, column.size);
    }
}

// Some nodes write the empty parts at the end of a name, and others leave them out.
bool IsSameName(const QString& one, const QString& other)
{
    // "DOE^JOHN^^" and "DOE^JOHN" are the same name, as are two that differ in case. Empty parts
    // in the middle still count.
    const auto comparable = [](const QString& name) {
        QString text = DbUpper(name);
        while (text.endsWith(u'^') || text.endsWith(u' '))
            text.chop(1);
        return text;
    };
    return comparable(one) == comparable(other);
}

// The program itself sets these two, whatever an image says.
bool ComesFromImage(DicomTag tag)
{
    return tag != tag::StudyState && tag != tag::DoseRateDelivered;
}

}

// The image's values are cut like those in the row before they are compared. Otherwise, an ID of
// 70 characters would never match its own row, which keeps 64.
bool IsPatientOf(const PatientIdentity& row, const TDataset& image)
{
    return DbUpper(row.id) == DbUpper(CutText(image.GetString(tag::PatientID), 64))
        && IsSameName(row.name, CutText(image.GetString(tag::PatientName), 255));
}

// Takes the last two digits of a stem of eight characters: "I000A1B2" gives "\B\2". The stem must
// not be shorter than that.
QString SeriesPathNumber(const QString& stem)
{
    return u'\\' + stem.sliced(6, 1) + u'\\' + stem.sliced(7, 1);
}

int FindLastNumber(const IConnection& connection, int series)
{
    TSqlQuery query(
        connection, QStringLiteral("SELECT %1 FROM dicseries ser WHERE ser.id = :id").arg(kLastNumber));
    return query.Bind("id", series).ExecFirst() ? query.GetInt(0) : 0;
}

// Call this after the image's row is deleted, else the series still counts as used. The number is
// kept first, for a series that lives on; then the series goes if it has no images left. Answers
// how many series were deleted, 0 or 1.
int LeaveSeries(const IConnection& connection, int series, int number)
{
    TSqlQuery(connection,
        "UPDATE dicseries SET tag30080048 = MAXVALUE(COALESCE(tag30080048, 0), :number) WHERE id = :id")
        .Bind("number", number)
        .Bind("id", series)
        .Exec();
    return TSqlQuery(connection,
        "DELETE FROM dicseries WHERE id = :id AND NOT EXISTS (SELECT id FROM dicinstance WHERE dicserid = "
        "dicseries.id)")
        .Bind("id", series)
        .Exec();
}

TImageRows::TImageRows(IConnection connection, const TDataset& image)
    : m_connection(std::move(connection))
    , m_image(image)
{
}

TImageRows::Values TImageRows::AttributesFor(const char* table) const
{
    Values values;
    // The schema decides what is stored: each column that stands for a DICOM tag gets a value,
    // even when the image lacks the attribute.
    for (const SchemaColumn& column : FindSchemaTable(table).columns)
        if (const auto tag = column.Tag(); tag && ComesFromImage(*tag))
            values.emplace_back(QString::fromLatin1(column.name), ValueOf(m_image, *tag, column));
    return values;
}

int TImageRows::Add(const char* table, Values values) const
{
    // The caller's values are those that no attribute provides, such as the ids of the rows above.
    // They must not repeat a column with a tag, which would then be listed twice.
    std::ranges::move(AttributesFor(table), std::back_inserter(values));
    QStringList names;
    for (const auto& [name, value] : values)
        names << name;
    // Each name serves as column and as parameter: the names a and b give "(a,b) VALUES (:a,:b)".
    TSqlQuery insert(m_connection,
        QStringLiteral("INSERT INTO %1 (%2) VALUES (:%3) RETURNING id")
            .arg(QLatin1String(table), names.join(u','), names.join(QStringLiteral(",:"))));
    for (const auto& [name, value] : values)
        insert.BindValue(name, value);
    if (!insert.ExecFirst())
        throw EDataBaseError(QStringLiteral("The new row got no id."));
    return insert.GetInt(0);
}

std::optional<ImageRow> TImageRows::FindImage() const
{
    // Looks for the UID of the image alone, so it also finds an image filed under another patient,
    // study or series. The flags below tell how far the row agrees.
    TSqlQuery query(m_connection,
        "SELECT inst.id, ser.seriesfilename, inst.fileext, inst.archivestatus, stud.id, stud.tag0020000D, "
        "ser.tag0020000E, pat.tag00100020, pat.tag00100010 FROM dicinstance inst "
        "JOIN dicseries ser ON ser.id = inst.dicserid LEFT JOIN dicstud stud ON stud.id = ser.dicstudid "
        "LEFT JOIN dicpat pat ON pat.id = stud.dicpatid WHERE inst.tag00080018 = :uid");
    if (!query.Bind("uid", m_image.GetString(tag::SOPInstanceUID)).ExecFirst())
        return {};
    ImageRow row{.id = query.GetInt(0),
        .study = query.GetInt(4),
        .fileName = InstanceFileName(query.GetText(1), query.GetInt(2)),
        .isOnDisc = query.GetInt(3) >= 80};
    row.isSameSeries = query.GetText(5) == m_image.GetString(tag::StudyInstanceUID)
        && query.GetText(6) == m_image.GetString(tag::SeriesInstanceUID);
    // Asks for more than the same series: the patient's ID and name have to agree as well.
    row.isSameImage =
        row.isSameSeries && IsPatientOf({.id = query.GetText(7), .name = query.GetText(8)}, m_image);
    return row;
}

QHash<QString, QString> TImageRows::FindSeries() const
{
    TSqlFilter filter = SeriesFilter();
    // Leaves out images with an archive status of 80 or more, the same bound that FindImage takes
    // for being on a disc.
    filter.Add(QStringLiteral("COALESCE(inst.archivestatus, 0) < 80"));
    TSqlQuery query(m_connection,
        QStringLiteral("SELECT inst.tag00080018, ser.seriesfilename, inst.fileext")
            + JoinedTables(ImageLevel::Image) + filter.Where());
    filter.BindTo(query).Exec();
    QHash<QString, QString> files;
    while (query.Next())
        files.insert(query.GetText(0), InstanceFileName(query.GetText(1), query.GetInt(2)));
    return files;
}

TSqlFilter TImageRows::PatientFilter() const
{
    TSqlFilter filter;
    AddPatient(
        filter, {.id = m_image.GetString(tag::PatientID), .name = m_image.GetString(tag::PatientName)});
    return filter;
}

void TImageRows::AddSeries(TSqlFilter& filter) const
{
    filter.Add(QStringLiteral("stud.tag0020000D = %1"), m_image.GetString(tag::StudyInstanceUID));
    filter.Add(QStringLiteral("ser.tag0020000E = %1"), m_image.GetString(tag::SeriesInstanceUID));
}

TSqlFilter TImageRows::SeriesFilter() const
{
    TSqlFilter filter = PatientFilter();
    AddSeries(filter);
    return filter;
}

bool HasRowOfFile(const IConnection& connection, const QString& stem, int number)
{
    TSqlQuery query(connection,
        "SELECT inst.id FROM dicinstance inst JOIN dicseries ser ON ser.id = inst.dicserid "
        "WHERE ser.seriesfilename = :stem AND inst.fileext = :number");
    return query.Bind("stem", stem).Bind("number", number).ExecFirst();
}

ImagePlace TImageRows::FindOrAddPlace(const QString& stem, const StemCheck& isInUse) const
{
    if (auto found = FindPlace()) {
        // The image may bring a date of birth that the row lacked, and the study may then belong
        // to another patient.
        found->patient = FollowBirthDate(*found);
        return *found;
    }

    ImagePlace place;
    std::tie(place.patient, place.study) = FindOrAddStudy();
    // The series is added before it has a stem, because a new stem is made from the id of its row.
    // The update below fills in what depends on it.
    place.series = Add("dicseries", {{"dicpatid", place.patient}, {"dicstudid", place.study}});
    // The wanted stem is taken unless another series has it already; two series with one stem
    // would share their file names.
    place.stem = stem.isEmpty() || HasStem(stem) ? NewSeriesStem(place.series, isInUse) : stem;
    TSqlQuery update(m_connection,
        "UPDATE dicseries SET seriesfilename = :stem, seriespathnum = :path, smallpicfilename = :thumbnail, "
        "smallpicpathnum = :path WHERE id = :id");
    update.Bind("stem", place.stem)
        .Bind("path", SeriesPathNumber(place.stem))
        .Bind("thumbnail", InstanceFileName(CompanionFileName(place.stem, Companion::Thumbnail), 1))
        .Bind("id", place.series)
        .Exec();
    return place;
}

std::optional<ImagePlace> TImageRows::FindPlace() const
{
    const TSqlFilter filter = SeriesFilter();
    TSqlQuery query(m_connection,
        QStringLiteral("SELECT pat.id, stud.id, ser.id, ser.seriesfilename, ") + kLastNumber
            + JoinedTables(ImageLevel::Series) + filter.Where());
    if (!filter.BindTo(query).ExecFirst())
        return {};
    return ImagePlace{query.GetInt(0), query.GetInt(1), query.GetInt(2), query.GetText(3), query.GetInt(4)};
}

std::optional<int> TImageRows::FindStudy() const
{
    TSqlFilter filter = PatientFilter();
    filter.Add(QStringLiteral("stud.tag0020000D = %1"), m_image.GetString(tag::StudyInstanceUID));
    TSqlQuery query(
        m_connection, QStringLiteral("SELECT stud.id") + JoinedTables(ImageLevel::Study) + filter.Where());
    return filter.BindTo(query).ExecFirst() ? std::optional(query.GetInt(0)) : std::nullopt;
}

bool TImageRows::IsStudyAsInImage(int study) const
{
    // The patient's name, ID and age aren't compared; a difference in another attribute of patient
    // or study makes the answer false.
    static const QStringList kNotAsked{
        QStringLiteral("tag00100010"), QStringLiteral("tag00100020"), QStringLiteral("tag00101040")};
    TSqlFilter filter;
    filter.Add(QStringLiteral("stud.id = %1"), study);
    for (const auto& [table, alias] : {std::pair("dicpat", "pat."), {"dicstud", "stud."}})
        for (const auto& [name, value] : AttributesFor(table))
            if (!kNotAsked.contains(name))
                filter.Add(QLatin1String(alias) + name + QStringLiteral(" IS NOT DISTINCT FROM %1"), value);
    TSqlQuery query(
        m_connection, QStringLiteral("SELECT stud.id") + JoinedTables(ImageLevel::Study) + filter.Where());
    return filter.BindTo(query).ExecFirst();
}

int TImageRows::FindOrAddPatient() const
{
    std::optional<int> found;
    // Without an ID, the name isn't enough, and the date of birth has a say in who it is. With an
    // ID, the patient filter decides.
    if (const ImagedPatient patient = PatientOf(m_image); patient.identity.id.trimmed().isEmpty()) {
        found = FindNamesake(patient.identity, DateOfDicomText(patient.birthDate), m_connection);
    } else {
        const TSqlFilter filter = PatientFilter();
        TSqlQuery query(m_connection,
            QStringLiteral("SELECT FIRST 1 pat.id") + JoinedTables(ImageLevel::Patient) + filter.Where());
        if (filter.BindTo(query).ExecFirst())
            found = query.GetInt(0);
    }
    return found ? *found : Add("dicpat", {});
}

int TImageRows::FollowBirthDate(const ImagePlace& place) const
{
    const ImagedPatient imaged = PatientOf(m_image);
    // The date of birth tells patients apart only where there is no ID, and an image without a
    // date can't tell anything new.
    if (!imaged.identity.id.trimmed().isEmpty() || imaged.birthDate.isEmpty())
        return place.patient;
    const QDate birthDate = DateOfDicomText(imaged.birthDate);
    // Finds a row only if the patient has no date of birth yet; one that is known is never
    // replaced here.
    TSqlQuery row(m_connection,
        "SELECT (SELECT COUNT(*) FROM dicstud WHERE dicpatid = pat.id) FROM dicpat pat "
        "WHERE pat.id = :id AND pat.tag00100030 IS NULL");
    if (!row.Bind("id", place.patient).ExecFirst())
        return place.patient;
    // If this is the patient's single study and no other row fits the date, the row itself takes
    // the date.
    if (row.GetInt(0) == 1 && !FindNamesake(imaged.identity, birthDate, m_connection)) {
        TSqlQuery(m_connection, "UPDATE dicpat SET tag00100030 = :birthdate WHERE id = :id")
            .Bind("birthdate", birthDate)
            .Bind("id", place.patient)
            .Exec();
        return place.patient;
    }
    // Otherwise the study alone moves. With three studies under a patient without a date, the
    // other two stay, as nothing shows that they are the same person's.
    GiveStudy(place.study, FindOrAddPatient(), m_connection);
    // The owner is read back from the study's row, so the answer is what the database has after
    // the move.
    TSqlQuery study(m_connection, "SELECT dicpatid FROM dicstud WHERE id = :id");
    study.Bind("id", place.study).ExecFirst();
    return study.GetInt(0);
}

// A study stays together, also when one of its images lacks the date of birth.
std::pair<int, int> TImageRows::FindOrAddStudy() const
{
    if (const auto study = FindStudy()) {
        TSqlQuery query(m_connection, "SELECT dicpatid FROM dicstud WHERE id = :id");
        query.Bind("id", *study).ExecFirst();
        // The place has no series here, which is enough: FollowBirthDate uses just the patient and
        // the study.
        return {FollowBirthDate({.patient = query.GetInt(0), .study = *study}), *study};
    }
    const int patient = FindOrAddPatient();
    return {patient, Add("dicstud", {{"dicpatid", patient}})};
}

bool TImageRows::HasStem(const QString& stem) const
{
    TSqlQuery query(m_connection, "SELECT id FROM dicseries WHERE seriesfilename = :stem");
    return query.Bind("stem", stem).ExecFirst();
}

// The series' own number. When that is taken, many of the following ones may be: after a backup was restored,
// all those of a day or a year.
QString TImageRows::NewSeriesStem(int series, const StemCheck& isInUse) const
{
    const auto stemOf = [](int number) {
        return u'I' + QStringLiteral("%1").arg(number, 7, 16, QLatin1Char('0')).toUpper();
    };
    int number = series;
    // The steps double, so that a long run of taken numbers is left behind after few queries: from
    // 100 it goes on to 101, 103, 107 and 115.
    for (int step = 1; HasStem(stemOf(number)) || (isInUse && isInUse(stemOf(number))); step *= 2)
        number += step;
    return stemOf(number);
}

int TImageRows::AddImage(const ImagePlace& place, int number, qint64 fileSize) const
{
    return Add("dicinstance",
        {{"dicpatid", place.patient}, {"dicstudid", place.study}, {"dicserid", place.series},
            {"fileext", number}, {"filesize", fileSize}});
}

int TImageRows::AddInsteadOf(int former, const ImagePlace& place, int number, qint64 fileSize) const
{
    TSqlQuery row(m_connection,
        "SELECT ser.id, inst.fileext, ser.seriescomment, inst.diagnosis FROM dicinstance inst "
        "JOIN dicseries ser ON ser.id = inst.dicserid WHERE inst.id = :id");
    // Reads what has to outlive the former row, which the next statement deletes.
    row.Bind("id", former).ExecFirst();
    TSqlQuery(m_connection, "DELETE FROM dicinstance WHERE id = :id").Bind("id", former).Exec();
    // The comment moves along to the new series, but doesn't replace one that is there. This has
    // to happen before LeaveSeries, though the text itself is already read.
    TSqlQuery(m_connection,
        "UPDATE dicseries SET seriescomment = :comment WHERE id = :id AND COALESCE(seriescomment, '') = ''")
        .Bind("comment", row.GetText(2))
        .Bind("id", place.series)
        .Exec();
    LeaveSeries(m_connection, row.GetInt(0), row.GetInt(1));
    const int id = AddImage(place, number, fileSize);
    // The diagnosis isn't among the values that AddImage writes, so it is carried over on its own.
    TSqlQuery(m_connection, "UPDATE dicinstance SET diagnosis = :diagnosis WHERE id = :id")
        .Bind("diagnosis", row.GetText(3))
        .Bind("id", id)
        .Exec();
    return id;
}

void TImageRows::UpdateImage(int id, qint64 fileSize) const
{
    Values values = AttributesFor("dicinstance");
    values.emplace_back("filesize", fileSize);
    // Its file is in the picture folder again, whatever archive had it.
    QStringList changes = {QStringLiteral("archived = 'F', archivestatus = 0, archivejobid = NULL")};
    for (const auto& [name, value] : values)
        changes << name + QStringLiteral(" = :") + name;
    TSqlQuery update(
        m_connection, QStringLiteral("UPDATE dicinstance SET %1 WHERE id = :id").arg(changes.join(u',')));
    for (const auto& [name, value] : values)
        update.BindValue(name, value);
    update.Bind("id", id).Exec();

    // The rows above are shared with other images, so they aren't overwritten: only their empty
    // columns are filled. FollowBirthDate goes first, so that the gaps are filled in the row of
    // the right patient.
    if (const auto place = FindPlace()) {
        FillGaps("dicpat", FollowBirthDate(*place));
        FillGaps("dicstud", place->study);
        FillGaps("dicseries", place->series);
    }
}

void TImageRows::FillGaps(const char* table, int id) const
{
    for (const auto& [name, value] : AttributesFor(table)) {
        if (name == QLatin1String("tag00100030") && PatientOf(m_image).identity.id.trimmed().isEmpty())
            continue; // it tells whose row this is
        // Appending '' turns a number or date into text, so one test serves all types of columns:
        // NULL and empty text count as gaps, while a stored 0 becomes '0' and stays.
        TSqlQuery update(m_connection,
            QStringLiteral("UPDATE %1 SET %2 = :value WHERE id = :id AND COALESCE(%2 || '', '') = ''")
                .arg(QLatin1String(table), name));
        update.BindValue("value", value);
        update.Bind("id", id).Exec();
    }
}
