/*
 * Turns the ini file of a hanging protocol into its structure and back. One section holds the
 * protocol itself, and each other section is tried as a layout. Writing compares twice, first with
 * the former protocol and then with the file, so values that the user didn't change keep what the
 * file has now. New layouts get their section names on the way, which the caller finds in the
 * protocol afterwards.
 */
#include "viewer/protocols/ProtocolFile.h"

#include "foundation/ini/IniFile.h"
#include "foundation/ini/Serializer.h"
#include "interfaces/Viewer.h"

#include <QFileInfo>

namespace {

const QString kProtocolSection = QStringLiteral("HangingProtocol");
const QString kLayoutSection = QStringLiteral("Layout#");

// Positions count from 0 in memory and from 1 in the file: position 0 with SeriesNumber gives
// DisplaySet#1.SeriesNumber.
QString KeyOf(int position, const char* value)
{
    return QStringLiteral("DisplaySet#%1.%2").arg(position + 1).arg(QLatin1String(value));
}

TDisplaySet ReadDisplaySet(const IDataReader& file, int position)
{
    const TDisplaySet set{
        .studyRelation = RelationFromText(file.ReadString(KeyOf(position, "StudyRelation"), {})),
        .seriesDescription = file.ReadString(KeyOf(position, "SeriesDescription"), {}),
        .seriesNumber = file.ReadString(KeyOf(position, "SeriesNumber"), {}),
        .mammoView = file.ReadInteger(KeyOf(position, "MammographyView"), 0)};
    // A set that isn't valid still takes its position, so those after it keep their areas.
    return set.IsValid() ? set : TDisplaySet();
}

// Reads the layout whose section the reader is in.
std::optional<THangingProtocolLayout> ReadLayout(const IDataReader& file)
{
    constexpr int kMost = ISeriesGrid::kMostColumns;
    THangingProtocolLayout layout;
    layout.section = file.GetSection();
    layout.name = file.ReadString(QStringLiteral("Name"), {});
    layout.rows = file.ReadInteger(QStringLiteral("Rows"), 0);
    layout.columns = file.ReadInteger(QStringLiteral("Columns"), 0);
    // Missing values read as 0, so a section that is no layout is refused here. The upper limit
    // also bounds the loop below, whatever number the file holds.
    if (layout.rows < 1 || layout.rows > kMost || layout.columns < 1 || layout.columns > kMost)
        return {};
    layout.requireRelatedStudy = file.ReadBool(QStringLiteral("RequireRelatedStudy"), false);
    // A new layout may bring display sets of its own, but there must be exactly rows times columns
    // of them.
    layout.displaySets.clear();
    for (int i = 0; i < layout.rows * layout.columns; ++i)
        layout.displaySets.push_back(ReadDisplaySet(file, i));
    return layout;
}

// Writes into one section what differs from what is there, and everything into a new one.
class SectionWriter
{
public:
    SectionWriter(TDataSerializer& file, const QString& section)
        : m_reader(file.GetReader())
        , m_writer(file.GetWriter())
        , m_isNew(!m_reader.SectionExists(section))
    {
        m_writer.SetSection(section);
    }

    void Write(const QString& key, const QString& value)
    {
        // A missing key reads as empty, so an empty value isn't added to an existing section. A
        // new section gets it all the same.
        if (m_isNew || m_reader.ReadString(key, {}) != value)
            m_writer.WriteString(key, value);
    }
    void Write(const char* key, const QString& value) { Write(QString::fromLatin1(key), value); }
    void Write(const char* key, int value)
    {
        if (m_isNew || m_reader.ReadInteger(QLatin1String(key), 0) != value)
            m_writer.WriteInteger(QLatin1String(key), value);
    }
    void Write(const char* key, bool value)
    {
        if (m_isNew || m_reader.ReadBool(QLatin1String(key), false) != value)
            m_writer.WriteBool(QLatin1String(key), value);
    }
    void Write(int position, const TDisplaySet& set)
    {
        // Compared as a whole first, after the same check for validity that reading applies.
        if (!m_isNew && ReadDisplaySet(m_reader, position) == set)
            return;
        const QString relation = KeyOf(position, "StudyRelation");
        // Compares the relation and not its text, so another spelling of the same relation stays
        // in the file.
        if (m_isNew || RelationFromText(m_reader.ReadString(relation, {})) != set.studyRelation)
            m_writer.WriteString(relation, ToText(set.studyRelation));
        Write(KeyOf(position, "SeriesDescription"), set.seriesDescription);
        Write(KeyOf(position, "SeriesNumber"), set.seriesNumber);
        const QString view = KeyOf(position, "MammographyView");
        // Without a look at m_isNew, so a new section has this key only for a value other than 0,
        // which is what a missing key reads as.
        if (m_reader.ReadInteger(view, 0) != set.mammoView)
            m_writer.WriteInteger(view, set.mammoView);
    }
    // Removes positions that the layout had in a larger grid.
    void RemovePositionsFrom(int position)
    {
        // Goes up to the largest possible grid and not just the former one. After a change from 3
        // by 2 to 2 by 2 the keys from DisplaySet#5 on are removed.
        constexpr int kMost = ISeriesGrid::kMostColumns * ISeriesGrid::kMostColumns;
        for (; position < kMost; ++position)
            for (const char* value :
                {"StudyRelation", "SeriesDescription", "SeriesNumber", "MammographyView"})
                if (const QString key = KeyOf(position, value); m_reader.ValueExists(key))
                    m_writer.DeleteKey(m_writer.GetSection(), key);
    }

private:
    IDataReader& m_reader;
    IDataWriter& m_writer;
    // Asked once, before the first key is written, so that the whole of a new section counts as
    // new. It is initialised from m_reader and must stay declared after it.
    const bool m_isNew;
};

QString FreeSection(const IDataReader& file)
{
    // Takes the lowest free number: beside Layout#1 and Layout#3 it is Layout#2. A layout must be
    // written before the next one asks, or both would get the same name.
    int number = 1;
    while (file.SectionExists(kLayoutSection + QString::number(number)))
        ++number;
    return kLayoutSection + QString::number(number);
}

void WriteLayout(TDataSerializer& file, const THangingProtocolLayout* former, THangingProtocolLayout& layout)
{
    // The section name is still empty in a new layout, which has no former one and so always goes
    // on.
    if (former && *former == layout)
        return;
    if (layout.section.isEmpty())
        layout.section = FreeSection(file.GetReader());
    if (!file.GetReader().SectionExists(layout.section))
        former = nullptr; // somebody has deleted the section: all of it is written again
    // Made only after the section has its name, as the constructor looks whether it exists.
    SectionWriter section(file, layout.section);
    // The type of the member picks the overload of Write: text, number or bool. A value that
    // equals the former one isn't even compared with the file.
    const auto write = [&](const char* key, auto THangingProtocolLayout::*value) {
        if (!former || former->*value != layout.*value)
            section.Write(key, layout.*value);
    };
    write("Name", &THangingProtocolLayout::name);
    write("Rows", &THangingProtocolLayout::rows);
    write("Columns", &THangingProtocolLayout::columns);
    write("RequireRelatedStudy", &THangingProtocolLayout::requireRelatedStudy);
    // Positions beyond the former grid have nothing to compare with and are handed on, as are all
    // of them without a former layout.
    for (int i = 0; i < std::ssize(layout.displaySets); ++i)
        if (!former || i >= std::ssize(former->displaySets)
            || former->displaySets[i] != layout.displaySets[i])
            section.Write(i, layout.displaySets[i]);
    if (former && former->displaySets.size() > layout.displaySets.size())
        section.RemovePositionsFrom(static_cast<int>(layout.displaySets.size()));
}

}

THangingProtocol ReadProtocolFile(const QString& path)
{
    TDataSerializer serializer(path);
    IDataReader& file = serializer.GetReader();
    const ReadPass pass(file);
    THangingProtocol protocol;
    protocol.fileName = QFileInfo(path).fileName();
    protocol.saved = QFileInfo(path).lastModified();
    file.SetSection(kProtocolSection);
    protocol.name = file.ReadString(QStringLiteral("Name"), {});
    protocol.modality = file.ReadString(QStringLiteral("Modality"), {});
    protocol.studyDescription = file.ReadString(QStringLiteral("StudyDescription"), {});
    protocol.orderLayoutsByQuality = file.ReadBool(QStringLiteral("OrderLayoutsByQuality"), false);
    for (const QString& section : file.ReadSections()) {
        file.SetSection(section);
        // ReadLayout reads from the section set just before. The section of the protocol is
        // skipped whatever its case, and the layouts keep the order in which the sections are
        // listed.
        if (section.compare(kProtocolSection, Qt::CaseInsensitive) != 0)
            if (auto layout = ReadLayout(file))
                protocol.layouts.push_back(std::move(*layout));
    }
    return protocol;
}

void WriteProtocolFile(const QString& path, const THangingProtocol* former, THangingProtocol& protocol)
{
    if (!QFileInfo::exists(path))
        former = nullptr; // everything is written again
    TDataSerializer file(path);
    WritePass pass(file.GetWriter());
    SectionWriter section(file, kProtocolSection);
    const auto write = [&](const char* key, auto THangingProtocol::*value) {
        if (!former || former->*value != protocol.*value)
            section.Write(key, protocol.*value);
    };
    write("Name", &THangingProtocol::name);
    write("Modality", &THangingProtocol::modality);
    write("StudyDescription", &THangingProtocol::studyDescription);
    write("OrderLayoutsByQuality", &THangingProtocol::orderLayoutsByQuality);
    // Layouts are matched by section, so one with a new name keeps its section and only those that
    // are gone are erased.
    if (former)
        for (const THangingProtocolLayout& layout : former->layouts)
            if (!protocol.FindLayout(layout.section))
                file.GetWriter().EraseSection(layout.section);
    // Has to be asked before the loop, which gives the new layout its section. A single layout has
    // no other to go before.
    const bool isFirstNew = protocol.layouts.size() > 1 && protocol.layouts.front().section.isEmpty();
    for (THangingProtocolLayout& layout : protocol.layouts)
        WriteLayout(file, former ? former->FindLayout(layout.section) : nullptr, layout);
    // Must precede the move below, which opens the file anew by its path and needs the new section
    // in it.
    pass.Commit();
    if (isFirstNew) // it was written at the end
        UpdateIniFile(path, [&](TIniFile& ini) {
            // Moves the section to the one of the second layout, so that the next reading finds
            // the layouts in the same order as here.
            ini.MoveSection(protocol.layouts[0].section, protocol.layouts[1].section);
        });
}
