#include "routing/anonymous/Anonymizer.h"

#include "export/DrawnPlanes.h"
#include "foundation/dicom/DicomUID.h"
#include "foundation/texts/Texts.h"
#include "routing/RoutingTexts.h"
#include "routing/anonymous/PixelSecrets.h"
#include "routing/anonymous/ProfileTable.h"

#include <QMessageAuthenticationCode>
#include <QRegularExpression>

#include <set>

namespace {

// Curves, and the pictures and texts that lie over images, repeat their elements in many groups.
bool IsCurveOrOverlay(DicomTag tag)
{
    const unsigned family = TagGroup(tag) >> 8;
    return family == 0x50 || family == 0x60;
}

// Whether our export has drawn the overlay, without a text that somebody typed. Other programs may have added
// further elements to its group, which go.
bool IsMeasurementOverlay(const TDataset& data, DicomTag tag)
{
    constexpr DicomTag kGroup = 0xFFFF0000;
    static constexpr DicomTag kDrawn[] = {tag::OverlayRows, tag::OverlayColumns, tag::OverlayType,
        tag::OverlayOrigin, tag::OverlayBitsAllocated, tag::OverlayBitPosition, tag::OverlayLabel,
        tag::OverlayData};
    const auto isSame = [&](DicomTag drawn) { return TagElement(drawn) == TagElement(tag); };
    return TagGroup(tag) >> 8 == 0x60 && std::ranges::any_of(kDrawn, isSame)
        && data.GetString((tag & kGroup) | (tag::OverlayLabel & ~kGroup)) == kMeasurementsLabel;
}

// Some UIDs name no object but a kind of objects, an encoding or a program.
bool IsClassUID(const TElement& element)
{
    static constexpr DicomTag kClasses[] = {tag::TransferSyntaxUID, tag::SOPClassUID,
        tag::ImplementationClassUID, tag::RelatedGeneralSOPClassUID, tag::OriginalSpecializedSOPClassUID,
        tag::SOPClassesInStudy, tag::ReferencedSOPClassUID, tag::SOPClassesSupported};
    return std::ranges::find(kClasses, element.GetTag()) != std::end(kClasses);
}

QByteArray Mix(const QString& text, const QString& key)
{
    return QMessageAuthenticationCode::hash(text.toUtf8(), key.toLatin1(), QCryptographicHash::Sha256);
}

QString ReplaceUIDs(const QString& uids, const QString& key)
{
    QStringList replaced;
    for (const QString& part : uids.split(u'\\')) {
        const QString uid = part.trimmed();
        const bool isWellKnown = uid.isEmpty() || uid.startsWith(QLatin1String("1.2.840.10008."));
        replaced << (isWellKnown ? uid : NewDicomUID(QUuid::fromRfc4122(Mix(uid, key).first(16))));
    }
    return replaced.join(u'\\');
}

QString DummyText(VR vr)
{
    switch (vr) {
    case VR::DA:
        return QStringLiteral("19000101");
    case VR::TM:
        return QStringLiteral("000000");
    case VR::DT:
        return QStringLiteral("19000101000000");
    default:
        return QStringLiteral("ANONYMOUS");
    }
}

// Only texts may name the patient. Numbers may look like his ID.
bool IsText(VR vr)
{
    static constexpr VR kTexts[] = {VR::LO, VR::LT, VR::SH, VR::ST, VR::UT};
    return std::ranges::find(kTexts, vr) != std::end(kTexts);
}

// Code strings hold words of the standard, and many objects aren't valid without them: those of a patient
// called "Axial" or "Lin", too. Only these few are filled in freely.
bool IsFreeCode(DicomTag tag)
{
    static constexpr DicomTag kFree[] = {tag::BodyPartExamined, tag::ContentLabel, tag::GraphicLayer};
    return std::ranges::find(kFree, tag) != std::end(kFree);
}

// Whether the element is a part of a code: its value, its meaning or where it is defined.
bool IsOfCode(DicomTag tag)
{
    return tag >= tag::CodeValue && tag <= tag::MappingResourceName;
}

// These groups describe the patient, a trial, an order, a visit and their results.
bool IsOfPerson(DicomTag tag)
{
    static constexpr std::uint16_t kGroups[] = {0x0010, 0x0012, 0x0032, 0x0038, 0x4008};
    return std::ranges::find(kGroups, TagGroup(tag)) != std::end(kGroups);
}

// Photos tell where they were taken.
bool IsOfPlace(DicomTag tag)
{
    return tag >= tag::GPSVersionID && tag <= tag::GPSDifferential;
}

ProfileAction ActionFor(const TElement& element)
{
    const DicomTag tag = element.GetTag();
    if (const auto action = FindProfileAction(tag))
        return *action;
    if (IsPrivate(tag) || IsCurveOrOverlay(tag) || IsOfPerson(tag) || IsOfPlace(tag) || !DicomDictLookup(tag))
        return ProfileAction::Remove;
    switch (element.GetVR()) {
    case VR::PN:
    case VR::DA:
    case VR::DT:
    case VR::TM:
        return ProfileAction::Empty;
    case VR::AE:
    case VR::LT:
    case VR::ST:
    case VR::UT:
    case VR::UN:
    case VR::Unknown:
        return ProfileAction::Remove;
    default:
        return ProfileAction::Keep;
    }
}

// The text as names are compared: in small letters without marks. If it may be spelled in another way, that
// follows in a line of its own: "muller" and "mueller" for "Müller", "o'brien" and "obrien" for "O'Brien".
QString PlainLetters(const QString& text)
{
    static constexpr struct
    {
        char16_t letter;
        const char* plain;
        const char* spelled;
    } kLetters[] = {{u'ä', "a", "ae"}, {u'ö', "o", "oe"}, {u'ü', "u", "ue"}, {u'ß', "ss", "ss"},
        {u'å', "a", "aa"}, {u'ø', "o", "oe"}, {u'æ', "ae", "ae"}, {u'ł', "l", "l"}, {u'đ', "d", "d"},
        {u'\'', "'", ""}, {u'’', "'", ""}};
    if (std::ranges::all_of(text, [](QChar c) { return c < u'\x80' && c != u'\''; }))
        return text.toLower(); // the quick way, for nearly all of a study's many texts
    QString plain = text.normalized(QString::NormalizationForm_KC).toCaseFolded();
    QString spelled = plain;
    for (const auto& row : kLetters) {
        plain.replace(row.letter, QLatin1String(row.plain));
        spelled.replace(row.letter, QLatin1String(row.spelled));
    }
    if (spelled != plain)
        plain += u'\n' + spelled;
    return plain.normalized(QString::NormalizationForm_D).removeIf([](QChar c) { return c.isMark(); });
}

bool HasDigit(const QString& text)
{
    return std::ranges::any_of(text, [](QChar c) { return c.isDigit(); });
}

// The parts of a text between its blanks, hyphens and the like.
QStringList SplitWords(const QString& text)
{
    static const QRegularExpression gaps(QStringLiteral("[^\\p{L}\\p{N}]+"));
    return text.split(gaps, Qt::SkipEmptyParts);
}

// The parts of the names of the patient and of an animal's owner. Titles of two letters ("Mr", "Dr") are
// words of many texts. What has digits is no name and stays whole: "PANCREAS_0001" of a trial.
QStringList WordsOfName(const TDataset& data)
{
    constexpr int kShortestTitle = 3;
    constexpr int kShortestName = 2;
    constexpr char16_t kFirstSign = 0x2E80; // from here on a single letter is a word, as in Chinese
    static const QRegularExpression ends(QStringLiteral("[=\\\\\n]"));
    static const QRegularExpression blanks(QStringLiteral("[ ,]"));
    QStringList words;
    for (const DicomTag tag :
        {tag::PatientName, tag::PatientBirthName, tag::OtherPatientNames, tag::ResponsiblePerson})
        for (const QString& name : PlainLetters(data.GetString(tag)).split(ends)) {
            const QStringList parts = name.split(u'^');
            for (int i = 0; i < parts.size(); ++i)
                for (const QString& part : parts[i].split(blanks, Qt::SkipEmptyParts))
                    for (const QString& word : HasDigit(part) ? QStringList(part) : SplitWords(part))
                        if (word.size() >= (i < 3 ? kShortestName : kShortestTitle) || word[0] >= kFirstSign)
                            words << word;
        }
    words.removeDuplicates();
    return words;
}

// The numbers by which the patient and the study are known, and the date of birth as people write it.
QStringList NumbersOfPatient(const TDataset& data)
{
    QStringList numbers{data.GetString(tag::PatientID), data.GetString(tag::AccessionNumber)};
    numbers += data.GetString(tag::OtherPatientIDs).split(u'\\');
    if (const TSequence* others = data.GetSequence(tag::OtherPatientIDsSequence))
        for (const auto& item : *others)
            numbers << item->GetString(tag::PatientID);
    const QString birth = data.GetString(tag::PatientBirthDate).remove(u'.');
    for (const char* form : {"yyyyMMdd", "ddMMyyyy", "dMyyyy", "MMddyyyy", "Mdyyyy", "ddMMyy"})
        numbers << QDate::fromString(birth, QStringLiteral("yyyyMMdd")).toString(QLatin1String(form));
    return PlainLetters(numbers.join(u'\n')).split(u'\n');
}

// Finds how the patient may be named in free texts of plain letters: MUSTERMANN_ERIKA, Erika2024, ID12-34567.
// What is as short as a syllable or a usual number must stand alone. A name with an initial isn't looked
// for: "Han^Dong" would empty every "HAND".
QRegularExpression FindMentions(const TDataset& data)
{
    constexpr int kShortestNumber = 3;
    constexpr int kLongNumber = 5;
    const QString gap = QStringLiteral("[^\\p{L}\\p{N}]*");
    QStringList longNames;
    QStringList longNumbers;
    QStringList others;
    QStringList numbers = NumbersOfPatient(data);
    for (const QString& word : WordsOfName(data))
        (HasDigit(word) ? numbers : word.size() > 2 ? longNames : others) << word;
    for (const QString& number : numbers) {
        const QStringList parts = SplitWords(number);
        const QString whole = parts.join(QString());
        if (whole.size() >= kLongNumber && HasDigit(whole))
            longNumbers << whole.split(QString(), Qt::SkipEmptyParts).join(gap);
        else if (whole.size() >= kShortestNumber)
            others << parts.join(gap);
    }

    QStringList patterns;
    const auto add = [&](const QString& pattern, const QStringList& words) {
        if (!words.isEmpty())
            patterns << pattern.arg(words.join(u'|'));
    };
    add(QStringLiteral("(?<!\\p{L})(?:%1)+(?!\\p{L})"), longNames);
    add(QStringLiteral("(?<!\\p{N})(?:%1)(?!\\p{N})"), longNumbers);
    if (!others.isEmpty())
        add(QStringLiteral("(?<![\\p{L}\\p{N}])(?:%1)+(?![\\p{L}\\p{N}])"), others + longNames);
    return QRegularExpression(patterns.isEmpty() ? QStringLiteral("(?!)") : patterns.join(u'|'),
        QRegularExpression::UseUnicodePropertiesOption);
}

class Profile
{
public:
    // Without a key the UIDs stay.
    Profile(const QString& key, const QRegularExpression& mentions)
        : m_key(key)
        , m_mentions(mentions)
    {
    }

    void Apply(TDataset& data) const
    {
        std::set<DicomTag> kept;
        for (int i = 0; i < data.GetCount(); ++i)
            if (const DicomTag tag = data.GetElement(i).GetTag(); IsMeasurementOverlay(data, tag))
                kept.insert(tag);
        for (int i = data.GetCount() - 1; i >= 0; --i)
            if (!kept.contains(data.GetElement(i).GetTag()) && !Keep(data.GetElement(i)))
                data.Take(i);
    }

private:
    // Changes the element; false when it has to go.
    bool Keep(TElement& element) const
    {
        if (IsOfCode(element.GetTag()))
            return true;
        if (const ProfileAction action = ActionFor(element); action != ProfileAction::Keep)
            return Change(element, action);
        if (TSequence* sequence = element.GetSequence()) {
            for (const auto& item : *sequence) {
                item->Remove(tag::PixelData); // nested pixels are those of another picture, as of an icon
                Apply(*item);
            }
        } else if (element.GetVR() == VR::UI) {
            if (!m_key.isEmpty() && !IsClassUID(element))
                element.SetAsString(ReplaceUIDs(element.GetAsString(), m_key));
        } else if ((IsText(element.GetVR()) || IsFreeCode(element.GetTag()))
            && m_mentions.match(PlainLetters(element.GetAsString())).hasMatch()) {
            // Most of these elements must have a value.
            const bool mayBeEmpty = element.GetTag() == tag::BodyPartExamined;
            element.SetAsString(mayBeEmpty ? QString() : DummyText(element.GetVR()));
        }
        return true;
    }

    static bool Change(TElement& element, ProfileAction action)
    {
        if (action == ProfileAction::Remove)
            return false;
        const QString text = action == ProfileAction::Dummy ? DummyText(element.GetVR()) : QString();
        if (element.GetVR() == VR::SQ)
            element.SetSequence(std::make_unique<TSequence>());
        else if (IsTextVR(element.GetVR()))
            element.SetAsString(text);
        else
            element.SetRawData(text.toLatin1() + ' '); // the program doesn't know that this is a text
        return true;
    }

    const QString m_key;
    const QRegularExpression m_mentions;
};

// Whether Anonymize has made the object, here or at another workstation.
bool IsAnonymous(const TDataset& data)
{
    static const QRegularExpression pattern(QStringLiteral("^ANON-[0-9A-F]{10}$"));
    const QString name = data.GetString(tag::PatientName);
    return data.GetString(tag::PatientIdentityRemoved) == QLatin1String("YES")
        && pattern.match(name).hasMatch() && data.GetString(tag::PatientID) == name;
}

void Check(const TDataset& data, bool areLettersChecked)
{
    const QString sopClass = data.GetString(tag::SOPClassUID);
    if (data.Find(tag::EncapsulatedDocument) || data.Find(tag::ContentSequence)
        || std::ranges::any_of(
            kNeverAnonymous, [&](const char* kind) { return sopClass.startsWith(QLatin1String(kind)); }))
        throw ENeverAnonymous(QStringLiteral("A document can't be made anonymous."));
    const auto isPicture = [](const auto& element) { return element->GetTag() == tag::PixelData; };
    if (std::ranges::count_if(data, isPicture) > 1) // only one of them was looked at
        throw EAbort(QStringLiteral("The image can't be made anonymous: it has two pictures."));
    const QString hasLetters = data.GetString(tag::BurnedInAnnotation).toUpper();
    if (hasLetters == u"YES")
        throw EAbort(QStringLiteral("The image can't be made anonymous: it has letters in its pixels."));
    if (!sopClass.isEmpty() && OftenHasLetters(sopClass, data.GetString(tag::Modality)) && hasLetters != u"NO"
        && !areLettersChecked)
        throw EAbort(Text(text::LettersInPictures));
}

}

bool OftenHasLetters(const QString& sopClass, const QString& modality)
{
    static constexpr const char* kClasses[] = {
        "1.2.840.10008.5.1.4.1.1.3.",  // ultrasound, moving
        "1.2.840.10008.5.1.4.1.1.6.",  // ultrasound
        "1.2.840.10008.5.1.4.1.1.7.",  // screenshots and the like
        "1.2.840.10008.5.1.4.1.1.77.", // photos of all kinds, endoscopy, microscopes
    };
    static constexpr const char* kOthers[] = {
        "1.2.840.10008.5.1.4.1.1.77.1.5.3.", // which photos of eyes belong together
        "1.2.840.10008.5.1.4.1.1.77.1.5.4.", // slices of eyes
        "1.2.840.10008.5.1.4.1.1.77.1.5.8.", // values measured in these
    };
    const auto isOf = [branch = sopClass + u'.'](
                          const char* uid) { return branch.startsWith(QLatin1String(uid)); };
    return sopClass.isEmpty() || modality == QLatin1String("OT")
        || (std::ranges::any_of(kClasses, isOf) && std::ranges::none_of(kOthers, isOf));
}

void Anonymize(TDataset& data, const QString& key, bool areLettersChecked)
{
    RemovePixelSecrets(data); // first, as it refuses videos: the user would be asked in vain to look at them
    Check(data, areLettersChecked);
    QString name = data.GetString(tag::PatientName);
    if (IsAnonymous(data)) {
        Profile({}, FindMentions(data)).Apply(data);
    } else {
        const QString patient = name + u'\\' + data.GetString(tag::PatientID);
        Profile(key, FindMentions(data)).Apply(data);
        name = QStringLiteral("ANON-") + QString::fromLatin1(Mix(patient, key).first(5).toHex()).toUpper();
    }
    data.SetString(tag::PatientName, name);
    data.SetString(tag::PatientID, name);
    data.SetString(tag::PatientIdentityRemoved, QStringLiteral("YES"));
    data.SetString(tag::DeidentificationMethod, QStringLiteral("DICOM PS3.15 Annex E, basic profile"));
}

QString NewAnonymizerKey()
{
    return QUuid::createUuid().toString(QUuid::Id128) + QUuid::createUuid().toString(QUuid::Id128);
}

QString NextAnonymizerKey(const QString& key)
{
    return QString::fromLatin1(Mix({}, key).toHex());
}
