/*
 * Keeps the settings of a DICOM printer, reads and writes them in an ini file, and checks the
 * user's choices. Tables of member pointers drive the plain fields and PrintListRows drives the
 * lists, so loading, merging and saving run over the same rows. A former copy tells own changes
 * from those in the file: LoadChanges takes over what wasn't touched here, and SaveToIni writes
 * what differs from it. Film sizes live in two places, their IDs in the allowed list and unusual
 * measures in m_filmSizes, and Allow and SetFilmSize keep the two in step.
 */
#include "print/parameters/PrintParam.h"

#include "foundation/ini/Serializer.h"
#include "foundation/services/Log.h"
#include "frame/config/ConfigLists.h"
#include "platform/ValueText.h"
#include "viewer/grid/DisplayFormat.h"

#include <algorithm>
#include <cmath>

namespace {

const QString kSeparator = QStringLiteral("; ");
const QString kPresetKey = QStringLiteral("Preset#");

// Ties a key in the file to a member and to the value that it gets when the key is missing. A new
// setting needs just a row in one of the tables below to be loaded, merged and saved.
template <class T> struct Field
{
    const char* key;
    T TPrintParam::*value;
    T missing;
};

const Field<QString> kTexts[] = {
    {"AETitle", &TPrintParam::aeTitle, QStringLiteral("AETitle")},
    {"Host", &TPrintParam::host, QStringLiteral("127.0.0.1")},
    {"AnnotationDisplayFormatID", &TPrintParam::annotationDisplayFormatID, QStringLiteral("ANNOTATION")},
};
constexpr Field<int> kNumbers[] = {
    {"Port", &TPrintParam::port, 104},
    {"MinDensity", &TPrintParam::minDensity, 20},
    {"MaxDensity", &TPrintParam::maxDensity, 300},
    {"MaxNumberOfCopies", &TPrintParam::maxNumberOfCopies, 1},
    {"CurrentNumberOfCopies", &TPrintParam::numberOfCopies, 1},
};
constexpr Field<bool> kFlags[] = {
    {"Supports12BitPrint", &TPrintParam::supports12BitPrint, false},
    {"RenderFullPages", &TPrintParam::renderFullPages, false},
    {"UseRequestedImageSize", &TPrintParam::useRequestedImageSize, true},
    {"HasMedium", &TPrintParam::hasMedium, true},
    {"HadMedium", &TPrintParam::hadMedium, true},
    {"SendProposedStudySQ", &TPrintParam::sendProposedStudySQ, false},
    {"UseDefinedSQLengths", &TPrintParam::useDefinedSQLengths, true},
    {"UseDefinedItemLengths", &TPrintParam::useDefinedItemLengths, true},
    {"AddGroupLengths", &TPrintParam::addGroupLengths, true},
};

QString KeyOf(const char* key)
{
    return QString::fromLatin1(key);
}

QString AnnotationKey(std::size_t index)
{
    // Boxes count from 0 here and from 1 in the file, so index 0 is "AnnotationBox#1".
    return QStringLiteral("AnnotationBox#%1").arg(index + 1);
}

bool IsGrid(const QString& displayFormat)
{
    return CountDisplayFormatCells(displayFormat) > 0;
}

// Empty parts are dropped, so "A; ;B;" gives A and B. Presets can't be read this way, as an empty
// place has a meaning there.
QStringList SplitList(const QString& text)
{
    QStringList values;
    for (const QString& value : text.split(u';'))
        if (!value.trimmed().isEmpty())
            values << value.trimmed();
    return values;
}

void LogBadValue(const QString& printer, const QString& key, const QString& value)
{
    LogWarning(QStringLiteral("Printers"),
        QStringLiteral("%1 of the printer %2 can't be read and is left out: %3").arg(key, printer, value));
}

}

QString TPrintPreset::ToText() const
{
    // Name, ten choices, number of copies. An empty choice keeps its place, because the place
    // alone tells which list it belongs to.
    QStringList texts(name.trimmed());
    for (const QString& choice : choices)
        texts << choice.trimmed();
    return (texts << QString::number(numberOfCopies)).join(kSeparator);
}

std::optional<TPrintPreset> TPrintPreset::FromText(const QString& text)
{
    // The name may have semicolons of its own.
    QStringList texts = text.split(u';');
    // A separator at the end leaves one empty part, which would otherwise be taken for the number
    // of copies. split() gives at least one part, so last() has something to look at.
    if (texts.last().trimmed().isEmpty())
        texts.removeLast();
    // One part at least for the name, ten choices and the copies make twelve.
    if (texts.size() < kPrintChoices + 2)
        return {};
    bool isNumber = false;
    TPrintPreset preset;
    preset.numberOfCopies = texts.takeLast().trimmed().toInt(&isNumber);
    // Taken from the end, so that what is left is the name: of 13 parts, 11 are copies and
    // choices, and the other two are joined again to a name such as "a;b".
    for (auto choice = preset.choices.rbegin(); choice != preset.choices.rend(); ++choice)
        *choice = texts.takeLast().trimmed();
    preset.name = texts.join(u';').trimmed();
    return isNumber && !preset.name.isEmpty() ? std::optional(preset) : std::nullopt;
}

TPrintParam::TPrintParam(const QString& name)
    : name(name)
{
    // A new printer allows what the table has and chooses the first of it. Lists without a current
    // key keep an empty choice.
    for (const PrintListRow& row : PrintListRows()) {
        PrintValues& values = (*this)[row.list];
        values.allowed = row.Values();
        if (!row.currentKey.isEmpty())
            values.current = values.allowed.first();
        values.takesNumbers = !row.numericKey.isEmpty();
    }
}

void TPrintParam::Allow(PrintList list, const QString& value, bool isAllowed)
{
    PrintValues& values = (*this)[list];
    // Nothing to do, and a value that is already there isn't added twice.
    if (isAllowed == values.allowed.contains(value))
        return;
    if (isAllowed)
        values.allowed << value;
    else
        values.allowed.removeAll(value);
    // The measures go with the ID. The chosen size stays, even if it is the one removed, and
    // GetMedium gives no medium for it then.
    if (list == PrintList::FilmSizes && !isAllowed) {
        m_filmSizes.erase(value);
        return;
    }
    // A choice that the list doesn't have gives way to the first value, or to an empty text when
    // nothing is left.
    if (!RowOf(list).currentKey.isEmpty() && !values.allowed.contains(values.current))
        values.current = values.allowed.value(0);
}

void TPrintParam::Choose(PrintList list, const QString& value)
{
    PrintValues& values = (*this)[list];
    if (list == PrintList::DisplayFormats && !IsGrid(value))
        return; // "SLIDE" and the like, which no preview can show
    // A number counts as one only if the printer takes numbers. Otherwise it is treated like any
    // other term.
    const std::optional<double> number = values.takesNumbers ? FloatFromText(value) : std::nullopt;
    // With densities from 20 to 300, "350" becomes 300, "12" becomes 20 and "150.4" becomes 150.
    // Should the limits cross, the minimum wins. An empty value is accepted everywhere, and lists
    // without a numeric key take unknown terms, too. For the densities an unknown term is replaced
    // by the first allowed one.
    if (number)
        values.current =
            QString::number(std::lrint(std::max<double>(std::min<double>(*number, maxDensity), minDensity)));
    else if (value.isEmpty() || RowOf(list).numericKey.isEmpty() || values.allowed.contains(value))
        values.current = value;
    else
        values.current = values.allowed.value(0);
}

TFilmSizeID TPrintParam::GetFilmSize(const QString& id) const
{
    // Sizes that aren't in the map have the usual measures of their ID.
    const auto size = m_filmSizes.find(id);
    return size == m_filmSizes.end() ? TFilmSizeID(id) : size->second;
}

void TPrintParam::SetFilmSize(const TFilmSizeID& size)
{
    // Setting a size also allows it. One that equals what its ID gives anyway is taken out of the
    // map, so two printers with the same sizes also have equal maps, which LoadChanges compares.
    Allow(PrintList::FilmSizes, size.id, true);
    if (size == TFilmSizeID(size.id))
        m_filmSizes.erase(size.id);
    else
        m_filmSizes[size.id] = size;
}

QString TPrintParam::GetMedium() const
{
    const PrintValues& sizes = (*this)[PrintList::FilmSizes];
    // Without a chosen size the first allowed one counts, as in ChooseMedium.
    const QString id = sizes.current.isEmpty() ? sizes.allowed.value(0) : sizes.current;
    // Nobody has said what a film size that the printer doesn't have comes on.
    return hasMedium && sizes.allowed.contains(id) ? GetFilmSize(id).media.value(0) : QString();
}

void TPrintParam::ChooseMedium(const QString& medium)
{
    const PrintValues& known = (*this)[PrintList::FilmSizes];
    const QString chosen = known.current.isEmpty() ? known.allowed.value(0) : known.current;
    // The first medium ever chosen goes to all sizes, later ones just to the chosen size. This
    // must be read before hadMedium is set below. The list is a copy, as SetFilmSize may change
    // the allowed sizes during the loop.
    const QStringList sizes = hadMedium && !chosen.isEmpty() ? QStringList(chosen) : known.allowed;
    hasMedium = !medium.isEmpty();
    hadMedium = hadMedium || hasMedium;
    for (const QString& id : sizes) {
        TFilmSizeID size = GetFilmSize(id);
        // An empty medium isn't in the list, so it leaves the order of the media alone and only
        // switches hasMedium off.
        size.SetUsualMedium(medium);
        SetFilmSize(size);
    }
}

bool TPrintParam::AddPreset(const TPrintPreset& preset)
{
    // Names are stored without blanks around them, so the new one is trimmed before it is
    // compared. A name that is taken gives false and changes nothing.
    if (std::ranges::find(presets, preset.name.trimmed(), &TPrintPreset::name) != presets.end())
        return false;
    presets.push_back(preset);
    presets.back().name = preset.name.trimmed();
    return true;
}

void TPrintParam::MovePreset(int from, int to)
{
    const int count = static_cast<int>(presets.size());
    if (from < 0 || from >= count || to < 0 || to == from || to == from + 1)
        return;
    const auto first = presets.begin();
    // Moves one preset to the front of a stretch and shifts the others by one, in their order: in
    // A B C D, from 3 to 1 gives A D B C.
    if (to < from)
        std::rotate(first + to, first + from, first + from + 1);
    else
        std::rotate(first + from, first + from + 1, first + std::min(to, count - 1) + 1);
}

TPrintPreset TPrintParam::MakePreset(const QString& presetName) const
{
    TPrintPreset preset{.name = presetName, .numberOfCopies = numberOfCopies};
    // The choices have the order of PrintList, whose first ten lists are the ones a user chooses
    // from. UsePreset counts in the same way.
    for (int i = 0; i < kPrintChoices; ++i)
        preset.choices[i] = m_lists[i].current;
    return preset;
}

void TPrintParam::UsePreset(const TPrintPreset& preset)
{
    for (int i = 0; i < kPrintChoices; ++i) {
        const auto list = static_cast<PrintList>(i);
        PrintValues& values = (*this)[list];
        // Going through Choose applies this printer's limits, so a density of 350 in the preset
        // becomes 300 where that is the maximum. An empty choice leaves the list as it is, except
        // that a density which has a value goes back to the first allowed one.
        if (!preset.choices[i].isEmpty())
            Choose(list, preset.choices[i]);
        else if (!RowOf(list).numericKey.isEmpty() && !values.current.isEmpty())
            values.current = values.allowed.value(0);
    }
    numberOfCopies = preset.numberOfCopies;
}

// Replaces what the object held. Missing keys of the plain fields get the value from the table,
// not the present one, and missing lists become empty.
void TPrintParam::LoadFromIni(IDataReader& file, const QString& section)
{
    file.SetSection(section);
    for (const auto& field : kTexts)
        this->*field.value = file.ReadString(KeyOf(field.key), field.missing);
    for (const auto& field : kNumbers)
        this->*field.value = file.ReadInteger(KeyOf(field.key), field.missing);
    maxDensity = std::max(minDensity, maxDensity); // printers refuse a maximum below the minimum
    for (const auto& field : kFlags)
        this->*field.value = file.ReadBool(KeyOf(field.key), field.missing);
    for (std::size_t i = 0; i < annotationBoxes.size(); ++i)
        annotationBoxes[i] = file.ReadString(AnnotationKey(i), {});

    m_filmSizes.clear();
    for (const PrintListRow& row : PrintListRows()) {
        PrintValues& values = (*this)[row.list];
        values.allowed = SplitList(file.ReadString(row.key, {}));
        if (!row.currentKey.isEmpty())
            values.current = file.ReadString(row.currentKey, {});
        // Without the key the present answer stays.
        if (!row.numericKey.isEmpty())
            values.takesNumbers = file.ReadBool(row.numericKey, values.takesNumbers);
    }
    PrintValues& formats = (*this)[PrintList::DisplayFormats];
    // A format without cells can't be shown, so the first allowed grid takes its place, or none if
    // there is no grid.
    if (!IsGrid(formats.current)) {
        LogBadValue(name, RowOf(PrintList::DisplayFormats).currentKey, formats.current);
        const auto grid = std::ranges::find_if(formats.allowed, IsGrid);
        formats.current = grid == formats.allowed.end() ? QString() : *grid;
    }
    PrintValues& filmSizes = (*this)[PrintList::FilmSizes];
    // Put aside because SetFilmSize calls Allow, which replaces a choice that the list doesn't
    // have yet. While the list is filled again, "A4" would give way to the first size read.
    const QString chosenSize = filmSizes.current;
    // The texts hold ID, measures and media. The list is emptied first, and each size that can be
    // read returns as a plain ID, with its measures in the map if they are unusual.
    for (const QString& text : std::exchange(filmSizes.allowed, {}))
        if (const auto size = TFilmSizeID::FromText(text))
            SetFilmSize(*size);
        else
            LogBadValue(name, RowOf(PrintList::FilmSizes).key, text);
    filmSizes.current = chosenSize;
    LoadPresets(file, section);
}

void TPrintParam::LoadPresets(IDataReader& file, const QString& section)
{
    file.SetSection(section);
    presets.clear();
    // The second of two presets with the same name is dropped without a warning, as AddPreset
    // refuses it.
    for (const QString& text : file.ReadStrings(kPresetKey))
        if (const auto preset = TPrintPreset::FromText(text))
            AddPreset(*preset);
        else
            LogBadValue(name, kPresetKey, text);
}

// Joins three states: this object, what it was when last read, and what the file has now. On
// return former holds the state of the file, from which the next comparison starts.
void TPrintParam::LoadChanges(IDataReader& file, TPrintParam& former)
{
    TPrintParam stored(name);
    stored.LoadFromIni(file, name);
    // If former and own port are 104 and the file says 105, the port becomes 105. If it was
    // changed here to 106, it stays 106, whatever the file says.
    const auto take = [](auto& own, const auto& before, const auto& now) {
        if (own == before)
            own = now;
    };
    const auto takeFields = [&](const auto& fields) {
        for (const auto& field : fields)
            take(this->*field.value, former.*field.value, stored.*field.value);
    };
    takeFields(kTexts);
    takeFields(kNumbers);
    takeFields(kFlags);
    // The boxes are taken over together or not at all, so one own change keeps all of them.
    take(annotationBoxes, former.annotationBoxes, stored.annotationBoxes);
    for (const PrintListRow& row : PrintListRows()) {
        PrintValues& own = (*this)[row.list];
        take(own.allowed, former[row.list].allowed, stored[row.list].allowed);
        take(own.current, former[row.list].current, stored[row.list].current);
        take(own.takesNumbers, former[row.list].takesNumbers, stored[row.list].takesNumbers);
    }
    take(m_filmSizes, former.m_filmSizes, stored.m_filmSizes);
    // Must come before former is replaced, since the merge compares with its presets.
    presets = JoinPresets(former, file);
    former = std::move(stored);
}

std::vector<TPrintPreset> TPrintParam::JoinPresets(const TPrintParam& former, IDataReader& file) const
{
    // The copy lends its name and LoadPresets to the reading, which clears its presets first, so
    // this object stays unchanged. MergeLists then gets the former, the own and the stored list,
    // with the name to tell presets apart and a way to rename one.
    TPrintParam stored = *this;
    stored.LoadPresets(file, name);
    return MergeLists<TPrintPreset>(
        former.presets, presets, stored.presets, [](const TPrintPreset& preset) { return preset.name; },
        [](TPrintPreset& preset, const QString& unique) { preset.name = unique; });
}

// Reads just what is needed to reach the printer. Unlike in LoadFromIni, a missing key or section
// leaves the present values alone.
void TPrintParam::LoadAddress(IDataReader& file)
{
    if (!file.SectionExists(name))
        return;
    file.SetSection(name);
    aeTitle = file.ReadString(QStringLiteral("AETitle"), aeTitle);
    host = file.ReadString(QStringLiteral("Host"), host);
    port = file.ReadInteger(QStringLiteral("Port"), port);
}

void TPrintParam::SaveToIni(IDataWriter& file, const TPrintParam* former) const
{
    // Without a former state everything is written. With one, unchanged keys aren't touched, so
    // what was written to them in the file meanwhile survives.
    const auto isOther = [&](auto valueOf) { return !former || valueOf(*this) != valueOf(*former); };
    file.SetSection(name);
    for (const auto& field : kTexts)
        if (isOther([&](const TPrintParam& params) { return params.*field.value; }))
            file.WriteString(KeyOf(field.key), this->*field.value);
    for (const auto& field : kNumbers)
        if (isOther([&](const TPrintParam& params) { return params.*field.value; }))
            file.WriteInteger(KeyOf(field.key), this->*field.value);
    for (const auto& field : kFlags)
        if (isOther([&](const TPrintParam& params) { return params.*field.value; }))
            file.WriteBool(KeyOf(field.key), this->*field.value);
    for (std::size_t i = 0; i < annotationBoxes.size(); ++i)
        if (isOther([&](const TPrintParam& params) { return params.annotationBoxes[i]; }))
            file.WriteString(AnnotationKey(i), annotationBoxes[i]);

    for (const PrintListRow& row : PrintListRows()) {
        const PrintValues& values = (*this)[row.list];
        // Compared as texts, because a film size may have other measures or media under the same
        // ID.
        if (isOther([&](const TPrintParam& params) { return params.GetListTexts(row.list); }))
            file.WriteString(row.key, GetListTexts(row.list).join(kSeparator));
        if (!row.currentKey.isEmpty()
            && isOther([&](const TPrintParam& params) { return params[row.list].current; }))
            file.WriteString(row.currentKey, values.current);
        if (!row.numericKey.isEmpty()
            && isOther([&](const TPrintParam& params) { return params[row.list].takesNumbers; }))
            file.WriteBool(row.numericKey, values.takesNumbers);
    }

    // Unchanged presets are left as the file has them.
    if (!isOther([](const TPrintParam& params) { return params.presets; }))
        return;
    QStringList texts;
    // With a former state the presets are read from the file once more and joined with the own
    // ones, so that writing the whole list takes account of what was added there meanwhile.
    for (const TPrintPreset& preset :
        former ? JoinPresets(*former, file.GetSerializer().GetReader()) : presets)
        texts << preset.ToText();
    file.WriteStrings(kPresetKey, texts);
}

QStringList TPrintParam::GetListTexts(PrintList list) const
{
    QStringList texts = (*this)[list].allowed;
    // The list holds just IDs of film sizes, so measures and media are added for the file.
    // FromText reads this form.
    if (list == PrintList::FilmSizes)
        for (QString& text : texts)
            text = GetFilmSize(text).ToText();
    return texts;
}
