/*
 * Reads the graphics of an image from numbered sections and writes them back without dropping
 * sections that it doesn't own. Reading joins a graphic with the label section right behind it,
 * and writing splits them again. TGraphicsFile remembers under its mutex what it has read or
 * written, and Write replaces only those graphics. Read therefore belongs before Write: graphics
 * in the file that are not yet known are kept beside the new ones.
 */
#include "filters/measurements/GraphicsFile.h"

#include "foundation/frames/ImageNumbers.h"
#include "foundation/ini/Serializer.h"
#include "platform/ValueText.h"

namespace {

const QString kClassName = QStringLiteral("Classname");
const QString kIsChild = QStringLiteral("isChild");
const QString kText = QStringLiteral("Text");
const QString kPixelSize = QStringLiteral("PixelSize");
const QString kFrame = QStringLiteral("Frame");
const QString kLabelPlace = QStringLiteral("CLCenter");
const QString kLabelClass = QStringLiteral("TKVULabel");
const QString kNextLine = QStringLiteral("; "); // in results: a value of the file is one line
const QString kSectionStart = QStringLiteral("Object#");

QString Numbered(const QString& name, int number)
{
    // Pads to three digits: 7 becomes "007", while 1234 keeps its four.
    return name + QStringLiteral("%1").arg(number, 3, 10, QChar(u'0'));
}

QString SectionName(int number)
{
    return Numbered(kSectionStart, number);
}

// An entry of arrows, which may lack their label.
const QString kShowLabel = QStringLiteral("ShowLabel");

bool MayLackLabel(const GraphicKind& kind)
{
    return kind.hasOwnText && kind.points > 0;
}

// The graphic as the file holds it: there every label has a place.
Graphic Placed(Graphic graphic)
{
    // A label that isn't shown loses its place; one that is shown but was never moved gets the
    // second point plus the offset of its kind. With that point at (100, 50) and an offset of (10,
    // -5) the label lies at (110, 45). Kinds with an offset therefore need at least two points.
    if (graphic.kind->labelOffset && !HasLabel(graphic))
        graphic.label.reset();
    else if (graphic.kind->labelOffset && !graphic.label)
        graphic.label = graphic.points[1] + *graphic.kind->labelOffset;
    return graphic;
}

// What of the graphic is the same in any language of the user.
Graphic WithoutResult(const Graphic& graphic)
{
    // Places the label first, so that a graphic without a place for it equals the same graphic
    // read back from the file. Text of the user's own stays in the comparison: editing it makes
    // another graphic.
    Graphic stored = Placed(graphic);
    if (!graphic.kind->hasOwnText)
        stored.text.clear();
    return stored;
}

// One section as it stands in the file, and what it means.
struct StoredSection
{
    int number;             // that of the label's section, when the graphic has one
    bool isReached = false; // what stands behind a missing number isn't read
    QStringList entries{};
    std::optional<Graphic> graphic{}; // nothing: not understood
};

// The entries of the section that the reader has chosen.
class SectionEntries
{
public:
    explicit SectionEntries(IDataReader& reader)
        : m_reader(reader)
        , m_left(reader.ReadSectionValues())
    {
    }

    std::optional<QString> Take(const QString& key)
    {
        // The entry leaves the list even if its value turns out to be unusable. The "=" in the
        // comparison keeps a key from also removing longer keys that begin with it.
        m_left.removeIf(
            [&](const QString& entry) { return entry.startsWith(key + u'=', Qt::CaseInsensitive); });
        // Nothing means that the key is missing; an entry without a value gives an empty text
        // instead.
        return m_reader.ValueExists(key) ? std::optional(m_reader.ReadString(key, {})) : std::nullopt;
    }
    std::optional<QPointF> TakePoint(const QString& name)
    {
        // The value is ignored. Taking the entry keeps it out of the details, since Write sets it
        // for the points by itself.
        Take(name + QStringLiteral(".isVarPoint"));
        return TakePair(name + QStringLiteral(".X"), name + QStringLiteral(".Y"));
    }
    std::optional<QPointF> TakePair(const QString& keyOfX, const QString& keyOfY)
    {
        const auto x = FloatFromText(Take(keyOfX).value_or(QString()));
        const auto y = FloatFromText(Take(keyOfY).value_or(QString()));
        return x && y && CanImageHave(imagenumber::Place, {*x, *y}) ? std::optional(QPointF(*x, *y))
                                                                    : std::nullopt;
    }
    bool Has(const QString& key) const { return m_reader.ValueExists(key); }
    const QStringList& Left() const { return m_left; }

private:
    IDataReader& m_reader;
    QStringList m_left;
};

// Takes the entries it understands one by one and keeps the remainder as details, so that they
// survive the next Write. Nothing is returned for an unknown class, a child, an unreadable point
// or an incomplete graphic; the raw entries in StoredSection then stand in for it.
std::optional<Graphic> ParseGraphic(IDataReader& reader)
{
    SectionEntries entries(reader);
    Graphic graphic{.kind = FindGraphicKind(entries.Take(kClassName).value_or(QString()))};
    if (!graphic.kind || reader.ReadBool(kIsChild, false))
        return {};
    entries.Take(kIsChild);
    // Ends at the first number without an X. With points 0, 1 and 3 the graphic gets two points,
    // and the entries of point 3 stay among the details.
    for (int i = 0; entries.Has(Numbered(QStringLiteral("Point#"), i) + QStringLiteral(".X")); ++i) {
        const auto point = entries.TakePoint(Numbered(QStringLiteral("Point#"), i));
        if (!point)
            return {};
        graphic.points.push_back(*point);
    }
    if (graphic.kind->rectangle) {
        const QString name = QLatin1String(graphic.kind->rectangle);
        // Unlike a bad point, a bad corner doesn't end the reading here; the graphic merely lacks
        // a point when IsWhole looks at it.
        for (const auto& [x, y] : {std::pair(".Left", ".Top"), std::pair(".Right", ".Bottom")})
            if (const auto corner = entries.TakePair(name + QLatin1String(x), name + QLatin1String(y)))
                graphic.points.push_back(*corner);
    }
    graphic.label = entries.TakePoint(kLabelPlace);
    const bool isText = graphic.kind->hasOwnText && graphic.kind->points == 0;
    // A graphic that is nothing but text needs something to show when the entry is missing; others
    // start with an empty text, which a label section may fill later.
    graphic.text = entries.Take(kText).value_or(isText ? QStringLiteral("Error") : QString());
    // Write works this entry out anew from HasLabel, so the old one must not remain in the
    // details.
    if (MayLackLabel(*graphic.kind))
        entries.Take(kShowLabel);
    if (const auto frame = entries.Take(kFrame))
        graphic.frame = IntegerFromText(*frame);
    // Has to follow the last Take: entries picked up too early would be written twice, once by the
    // writer and once as details.
    graphic.details = entries.Left();
    return graphic.kind->IsWhole(graphic) ? std::optional(graphic) : std::nullopt;
}

bool IsLabelOfAnother(const IDataReader& reader)
{
    return reader.ReadString(kClassName, {}) == kLabelClass && reader.ReadBool(kIsChild, false);
}

std::vector<int> SectionNumbers(const IDataReader& reader)
{
    std::vector<int> numbers;
    for (const QString& name : reader.ReadSections()) {
        bool isNumber = false;
        // The number is cut out before the beginning of the name is checked; the condition below
        // rejects other sections. "Object#7" counts only if "Object#007" exists, because sections
        // are opened by the padded name.
        const int number = name.mid(kSectionStart.size()).toInt(&isNumber);
        if (name.startsWith(kSectionStart, Qt::CaseInsensitive) && isNumber
            && reader.SectionExists(SectionName(number)))
            numbers.push_back(number);
    }
    // ReadSections compares each number with its index, which needs them ascending and without
    // duplicates.
    std::ranges::sort(numbers);
    numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
    return numbers;
}

// A graphic and the label behind it become one.
std::vector<StoredSection> ReadSections(IDataReader& reader)
{
    std::vector<StoredSection> sections;
    const std::vector<int> numbers = SectionNumbers(reader);
    for (std::size_t i = 0; i < numbers.size(); ++i) {
        reader.SetSection(SectionName(numbers[i]));
        StoredSection* former = sections.empty() ? nullptr : &sections.back();
        const bool isNext = former && former->number + 1 == numbers[i];
        // The label must follow directly, and the graphic before it must be understood, take a
        // label and not have one yet. Otherwise the section is stored by itself.
        if (isNext && former->graphic && former->graphic->kind->labelOffset && !former->graphic->label
            && IsLabelOfAnother(reader)) {
            SectionEntries label(reader);
            // Moves on to the label's number, so that the pair counts as one when the next section
            // is compared and when Write skips numbers.
            former->number = numbers[i];
            former->graphic->label = label.TakePoint(kLabelPlace);
            former->graphic->text = label.Take(kText).value_or(QString());
            // Only results are split into lines again; in a text of the user's own, "; " may be
            // meant as it stands.
            if (!former->graphic->kind->hasOwnText)
                former->graphic->text.replace(kNextLine, QStringLiteral("\n"));
            continue;
        }
        // A number equals its index as long as none is missing before it. Of the sections 0, 1, 3
        // and 4, the first two are reached, but 3 has index 2 and 4 has index 3.
        sections.push_back({.number = numbers[i],
            .isReached = numbers[i] == static_cast<int>(i),
            .entries = reader.ReadSectionValues(),
            .graphic = ParseGraphic(reader)});
    }
    return sections;
}

class SectionWriter
{
public:
    explicit SectionWriter(IDataWriter& writer)
        : m_writer(writer)
    {
    }

    // Only moves forward, so numbers already used are not given out again.
    void SkipTo(int number) { m_next = std::max(m_next, number); }
    int Next() const { return m_next; }

    void Write(const Graphic& own)
    {
        const Graphic graphic = Placed(own);
        const GraphicKind& kind = *graphic.kind;
        Begin(QLatin1String(kind.className), kind.rectangle ? std::nullopt : std::optional(false));
        // Kinds without points keep the place of their text in their own section, not in a label
        // section behind it.
        if (kind.points == 0)
            WriteLabel(graphic, kind.hasOwnText);
        if (MayLackLabel(kind))
            m_writer.WriteBool(kShowLabel, HasLabel(graphic));
        if (kind.rectangle)
            WriteRectangle(QLatin1String(kind.rectangle), graphic);
        for (std::size_t i = 0; i < graphic.points.size() && !kind.rectangle; ++i) {
            const QString name = Numbered(QStringLiteral("Point#"), static_cast<int>(i));
            WritePoint(name, graphic.points[i]);
            m_writer.WriteBool(name + QStringLiteral(".isVarPoint"), true);
        }
        if (graphic.frame)
            m_writer.WriteInteger(kFrame, *graphic.frame);
        WriteEntries(graphic.details);
        // The label takes the very next number, where ReadSections looks for it. A graphic thus
        // uses one number or two.
        if (HasLabel(graphic)) {
            Begin(kLabelClass, true);
            WriteLabel(graphic, true);
        }
    }
    void WriteSection(const QStringList& entries)
    {
        m_writer.SetSection(SectionName(m_next++));
        WriteEntries(entries);
    }

private:
    void Begin(const QString& className, std::optional<bool> isChild)
    {
        m_writer.SetSection(SectionName(m_next++));
        m_writer.WriteString(kClassName, className);
        if (isChild)
            m_writer.WriteBool(kIsChild, *isChild);
    }
    void WritePoint(const QString& name, QPointF point)
    {
        m_writer.WriteFloat(name + QStringLiteral(".X"), point.x());
        m_writer.WriteFloat(name + QStringLiteral(".Y"), point.y());
    }
    void WriteRectangle(const QString& name, const Graphic& graphic)
    {
        // The corners may have been drawn in any direction: (90, 80) and (10, 20) are stored as
        // left 10, top 20, right 90, bottom 80.
        const QRectF rect = QRectF(graphic.points[0], graphic.points[1]).normalized();
        m_writer.WriteFloat(name + QStringLiteral(".Left"), rect.left());
        m_writer.WriteFloat(name + QStringLiteral(".Top"), rect.top());
        m_writer.WriteFloat(name + QStringLiteral(".Right"), rect.right());
        m_writer.WriteFloat(name + QStringLiteral(".Bottom"), rect.bottom());
    }
    void WriteLabel(const Graphic& graphic, bool withText)
    {
        if (withText)
            m_writer.WriteString(kText, QString(graphic.text).replace(u'\n', kNextLine));
        WritePoint(kLabelPlace, *graphic.label);
    }
    void WriteEntries(const QStringList& entries)
    {
        // Splits at the first "=" only, so a value may contain more of them.
        for (const QString& entry : entries)
            m_writer.WriteString(entry.section(u'=', 0, 0), entry.section(u'=', 1));
    }

    IDataWriter& m_writer;
    int m_next = 0;
};

}

std::vector<Graphic> TGraphicsFile::Read(IDataReader& reader)
{
    const ReadPass pass(reader);
    std::vector<Graphic> graphics;
    // Sections behind a gap are neither returned nor remembered here, so Write doesn't take them
    // for graphics that the user has deleted.
    for (const StoredSection& section : ReadSections(reader))
        if (section.isReached && section.graphic)
            graphics.push_back(*section.graphic);
    const std::lock_guard lock(m_mutex);
    Remember(graphics);
    return graphics;
}

void TGraphicsFile::Write(IDataWriter& writer, const std::vector<Graphic>& graphics)
{
    const std::lock_guard lock(m_mutex);
    WritePass pass(writer);
    IDataReader& reader = writer.GetSerializer().GetReader();
    // Must be read before the sections are erased, as those that stay are written again from this
    // copy.
    const std::vector<StoredSection> former = ReadSections(reader);
    for (const int number : SectionNumbers(reader))
        writer.EraseSection(SectionName(number));

    // Has to come before the loop over the former sections, or a graphic that is already in the
    // file would be written twice.
    Remember(graphics); // another view of the image may have written the same
    SectionWriter sections(writer);
    for (const Graphic& graphic : graphics)
        sections.Write(graphic);
    bool hasGap = false;
    for (const StoredSection& section : former) {
        // A known graphic was either written above or has been deleted by the user; in both cases
        // its former section goes.
        if (section.graphic && IsKnown(*section.graphic))
            continue;
        // Keeps a number free before the first unreached section, so that it stays unreached. If
        // that was 3 and the next number is 2, it remains 3; if the next number is 5, it moves to
        // 6 and leaves 5 empty. Later sections need no further gap.
        if (!section.isReached)
            sections.SkipTo(std::max(section.number, sections.Next() + (hasGap ? 0 : 1)));
        hasGap |= !section.isReached;
        if (section.graphic)
            sections.Write(*section.graphic);
        else
            sections.WriteSection(section.entries);
    }
    pass.Commit();
}

double TGraphicsFile::ReadCalibration(IDataReader& reader)
{
    double calibration = std::max(reader.ReadFloat(kPixelSize, 0), 0.0);
    // An impossible size is reported as none and not noted as known, so WriteCalibration leaves
    // that entry alone until the user enters a size.
    if (calibration > 0 && !CanImageHave(imagenumber::PixelSize, calibration))
        calibration = 0;
    const std::lock_guard lock(m_mutex);
    m_knowsCalibration = calibration > 0;
    return calibration;
}

void TGraphicsFile::WriteCalibration(IDataWriter& writer, double calibration)
{
    const std::lock_guard lock(m_mutex);
    if (calibration > 0)
        writer.WriteFloat(kPixelSize, calibration);
    else if (m_knowsCalibration)
        writer.DeleteKey(writer.GetSection(), kPixelSize);
    m_knowsCalibration = calibration > 0;
}

// The caller holds the mutex. Entries are never removed: a graphic that the user deletes must stay
// known, or Write would keep its section as a foreign one.
void TGraphicsFile::Remember(const std::vector<Graphic>& graphics)
{
    for (const Graphic& graphic : graphics)
        if (!IsKnown(graphic))
            m_known.push_back(WithoutResult(graphic));
}

bool TGraphicsFile::IsKnown(const Graphic& graphic) const
{
    return std::ranges::find(m_known, WithoutResult(graphic)) != m_known.end();
}
