// From what users type to what is asked for, and from answers to rows.

#include "browser/query/FindSearchOptions.h"
#include "browser/query/SearchFields.h"
#include "browser/rows/QuerySet.h"
#include "browser/sources/ArchivedFiles.h"
#include "browser/sources/RowTranslator.h"
#include "database/records/StudyStates.h"
#include "database/store/FindStatement.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/PatientListConfig.h"
#include "frame/gui/DateField.h"

#include <QComboBox>
#include <QLineEdit>
#include <QLocale>
#include <QTest>

namespace {

// Writes each item as eight hexadecimal digits and its value, in the order of the items: tag
// 0x00100010 with "Ab*" becomes "00100010=Ab*".
QString Describe(const TQueryItems& items)
{
    QStringList texts;
    for (const TQueryItem& item : items)
        texts << QString("%1=%2").arg(item.tag, 8, 16, QChar('0')).arg(item.value);
    return texts.join(' ');
}

// Does the same for a dataset. A sequence is shown as "[]" whatever it contains, texts lose the
// blanks that pad them to an even length, and other values are written as numbers. The character
// set is left out here, since it depends on the letters in the request and has a test of its own.
QString Describe(const TDataset& dataset)
{
    QStringList texts;
    for (const auto& element : dataset)
        if (element->GetTag() != tag::SpecificCharacterSet)
            texts << QString("%1=%2")
                         .arg(element->GetTag(), 8, 16, QChar('0'))
                         .arg(element->GetSequence()          ? "[]"
                                 : IsTextVR(element->GetVR()) ? element->GetAsString().trimmed()
                                                              : QString::number(element->GetIntValue()));
    return texts.join(' ');
}

// Takes the VR from ColumnVR, so that a row is typed like the columns of the list.
TQueryItems Row(std::initializer_list<std::pair<DicomTag, const char*>> values)
{
    TQueryItems items;
    for (const auto& [tag, value] : values)
        items.push_back({tag, ColumnVR(tag), value});
    return items;
}

}

TEST(Search, ConditionsFollowFromTheFields)
{
    using enum SearchTarget;
    const QDate day(2024, 1, 31);
    const QDate later(2024, 2, 1);
    struct Case
    {
        TFindSearchOptions options;
        SearchTarget target;
        const char* conditions;
    };
    // An empty string means that no condition is made, as for a lone star, with or without blanks
    // around it. In names a blank or comma becomes a star, so "St. John, Ann" gives
    // "St.*John*Ann*". With a delimiter the first comma becomes "*^" but the next just "*": "Ab,
    // Cd, Dr." gives "Ab*^Cd*Dr.*". An ID gets no star of its own, and "12**" shrinks to "12*".
    // Equal dates become one day, and an open range keeps its hyphen on the open side. The study
    // state is asked of the database but not of a node.
    const Case cases[] = {
        {{}, Database, ""},
        {{.firstName = "*", .lastName = " * "}, Node, ""},
        {{.lastName = "Ab"}, Database, "00100010=Ab*"},
        {{.lastName = "Ab*"}, Node, "00100010=Ab*"},
        {{.lastName = "Ab, Cd"}, Database, "00100010=Ab*Cd*"},
        {{.lastName = "Ab,"}, Database, "00100010=Ab*"},
        {{.lastName = "St. John, Ann"}, Database, "00100010=St.*John*Ann*"},
        {{.referringPhysician = "Ab, Cd, Dr."}, NodeWithDelimiter, "00080090=Ab*^Cd*Dr.*"},
        {{.firstName = "Cd"}, Node, "00100010=*Cd*"},
        {{.firstName = "Cd", .lastName = "Ab"}, Node, "00100010=Ab*Cd*"},
        {{.firstName = "Cd", .lastName = "Ab"}, NodeWithDelimiter, "00100010=Ab*^Cd*"},
        {{.patientID = "*"}, Node, ""},
        {{.patientID = "12**"}, Node, "00100020=12*"},
        {{.birthDateFrom = day, .birthDateTo = day}, Node, "00100030=20240131"},
        {{.birthDateFrom = day}, Node, "00100030=20240131-"},
        {{.studyDateTo = day}, Node, "00080020=-20240131"},
        {{.studyDateFrom = day, .studyDateTo = later}, Database, "00080020=20240131-20240201"},
        {{.modality = "ALL", .sex = "F"}, Node, "00100040=F"},
        {{.modality = "CT", .studyState = 2}, Database, "00080061=CT 79270100=2"},
        {{.modality = "CT", .studyState = 2}, Node, "00080061=CT"},
    };
    for (const Case& c : cases)
        EXPECT_EQ(Describe(MakeConditions(c.options, c.target)).toStdString(), c.conditions);
}

TEST(Search, EveryStudyStateIsShownByTheNameThatFindsIt)
{
    TSearchFields fields;
    // Collects the boxes of both sets of fields, also of the one that isn't shown.
    const auto choices = fields.findChildren<QComboBox*>();
    for (const StudyState& state : StudyStates()) {
        const QString name = Text(state.name);
        int found = 0;
        for (QComboBox* choice : choices)
            if (const int place = choice->findText(name); place >= 0) {
                // Both sets are put to the same state, so it doesn't matter which of them Read()
                // takes its options from.
                choice->setCurrentIndex(place);
                ++found;
            }
        EXPECT_EQ(found, 2) << name.toStdString() << " in both sets of fields";
        TQuerySet row;
        // The conditions serve as the items of a row. This closes the circle from the name through
        // its number and back to the name in the cell; a number that belongs to two states would
        // come back with the wrong name.
        row.items = MakeConditions(*fields.Read(), SearchTarget::Database);
        EXPECT_EQ(CellText(row, {.tag = tag::StudyState}).toStdString(), name.toStdString())
            << "another state has its number";
    }
}

TEST(Search, ChosenDatesAreThoseOfTheMomentOfTheSearch)
{
    // The configuration is shared with other tests, so the former ranges are kept and put back at
    // the end.
    const std::vector<TDateRange> before = PatientListConfig().StudyDateRanges;
    // Has to be set before the fields are made, because their box is expected to offer and show
    // "recent" from the start.
    PatientListConfig().StudyDateRanges = {{"recent", 7}};
    TSearchFields fields;
    const auto choices = fields.findChildren<QComboBox*>();
    const auto choice = std::ranges::find(choices, "recent", &QComboBox::currentText);
    ASSERT_NE(choice, choices.end());
    // Today counts as one of the days, so a range of 7 begins 6 days ago.
    EXPECT_EQ(fields.Read()->studyDateFrom, QDate::currentDate().addDays(-6));
    // A refresh that writes the same date into the field again would drop the selection. The
    // user's next key would then add to the old date instead of replacing it.
    for (TDateField* date : fields.findChildren<TDateField*>())
        if (!date->text().isEmpty()) {
            date->selectAll();
            fields.UpdateChosenDates(); // the list is refreshed while images arrive
            EXPECT_TRUE(date->hasSelectedText()) << "what is typed next would stand behind the date";
        }
    // The options carry the chosen range besides its dates. WorkOutDates can therefore replace the
    // outdated day in January by the dates that the range means today.
    TFindSearchOptions searched = *fields.Read();
    searched.studyDateFrom = searched.studyDateTo = QDate(2024, 1, 31); // the list has been open since then
    searched.WorkOutDates();
    EXPECT_EQ(searched, fields.Read());

    // As when days pass, the choice means other dates than when it was made.
    PatientListConfig().StudyDateRanges = {{"recent", 14}};
    // The box is filled anew while "recent" stays chosen, and its dates follow the new length: 14
    // days begin 13 days ago.
    fields.LoadStudyDateRanges();
    EXPECT_EQ(fields.Read()->studyDateFrom, QDate::currentDate().addDays(-13));
    PatientListConfig().StudyDateRanges = before;
}

TEST(Search, ATypedNameIsNotThatOfThePatientWhoWasListedBefore)
{
    TSearchFields fields;
    // Stands for a patient picked from the list: the fields then hold an ID and a date of birth
    // besides the name.
    fields.SetPatient("Doe", "Jane", "7", QDate(1970, 2, 1));
    auto* const name = fields.currentWidget()->findChild<QLineEdit*>();
    // Clearing the name keeps the ID, since an ID alone still finds the patient. Only typing
    // another name gives up the ID, the first name and the date of birth.
    name->selectAll();
    QTest::keyClick(name, Qt::Key_Delete);
    EXPECT_EQ(fields.Read()->patientID, "7") << "also under another name";
    QTest::keyClicks(name, "Roe");
    const TFindSearchOptions roe = *fields.Read();
    // Joined, the two texts are empty only if both are.
    EXPECT_EQ(roe.firstName + roe.patientID, "");
    EXPECT_FALSE(roe.birthDateFrom.isValid());
    // The ID consists of two quotation marks, the form in which a database request asks for an
    // empty value. It says nothing about who is meant, so it goes even when the same name is typed
    // again.
    fields.SetPatient("Rex", "", R"("")", QDate(2020, 1, 1));
    name->selectAll();
    QTest::keyClicks(name, "Rex");
    EXPECT_EQ(fields.Read()->patientID, "") << "another animal may have the same name";
}

TEST(Search, TypedDatesAreThoseOfTheUsersLanguage)
{
    struct Case
    {
        const char* locale;
        const char* text;
        QDate date;
    };
    const QDate day(1970, 2, 1);
    // Eight digits without separators follow the order of the language: 01021970 is 1 February in
    // German, and 02011970 is the same day in American English. 20101012 could be 20 October 1012
    // in German, but is read as year, month and day. Years below 100 are refused, whether written
    // "70" or "0070", and so is a day that doesn't exist. An empty QDate stands for a text that
    // gives no date. The Adlam digits lie beyond U+FFFF and take two QChars each, so a parser that
    // goes by single QChars would fail on them.
    const Case cases[] = {
        {"de_DE", "1.2.1970", day},
        {"de_DE", "01021970", day},
        {"en_US", "2/1/1970", day},
        {"en_US", "02011970", day},
        {"de_DE", "1970-02-01", day},
        {"de_DE", "30.2.1970", {}},
        {"de_DE", "20101012", QDate(2010, 10, 12)},
        {"de_DE", "01.02.0070", {}},
        {"ar_EG", "\u0661/\u0662/\u0661\u0669\u0667\u0660", day},
        {"ff_Adlm_GN", "\U0001E951-\U0001E952-\U0001E951\U0001E959\U0001E957\U0001E950", day},
        {"de_DE", "1.2.70", {}},
        {"de_DE", "soon", {}},
    };
    // Holds the default of this moment, as the loop changes it for the whole program.
    const QLocale before;
    for (const Case& c : cases) {
        // ParseTypedDate gets no locale, so the language has to be set as the default.
        QLocale::setDefault(QLocale(c.locale));
        EXPECT_EQ(ParseTypedDate(QString::fromUtf8(c.text)), c.date) << c.locale << ' ' << c.text;
    }
    QLocale::setDefault(before);
}

TEST(Search, RequestsNameWhatLiesAboveAndNeverAskForEverything)
{
    const RequestRules database;
    const RequestRules node{.isNode = true, .takesPrivate = false};
    // Jane has a name and an ID. The other row has both attributes with empty values, which in a
    // DICOM query would match everybody.
    const TQueryItems jane = Row({{tag::PatientName, "Doe^Jane"}, {tag::PatientID, "7"}});
    const TQueryItems nameless = Row({{tag::PatientName, ""}, {tag::PatientID, ""}});
    struct Case
    {
        const char* name;
        FindRequest request;
        RequestRules rules;
        const char* identifiers; // null: there is no such request
    };
    // The number after the view is the depth, and the rows in braces are those above it, from the
    // patient down. Private attributes and the progress column don't go to the node, while the
    // database gets the study state. An ID of 7 makes the name unnecessary; without an ID the name
    // is sent and the ID asked for. Where a node could only be asked for everybody's studies, or
    // for series without a study UID, there is no request. The database can be asked for empty
    // values, written as two quotation marks.
    const Case cases[] = {
        {"all patients", {vkPatientView, 0, {}, Row({{kProgressColumn, ""}, {tag::StudyState, "2"}})}, node,
            "00080052=PATIENT 00100010=* 00100020= 00880200=[]"},
        {"our own attributes", {vkPatientView, 0, {}, Row({{tag::StudyState, "2"}})}, database,
            "00080052=PATIENT 00100010=* 00100020= 00880200=[] 79270100=2"},
        {"by ID no name is needed", {vkPatientView, 1, {jane}, {}}, node,
            "00080020= 00080030= 00080050= 00080052=STUDY 00100020=7 0020000d= 00200010="},
        {"without an ID it is", {vkPatientView, 1, {Row({{tag::PatientName, "Doe^Jane"}})}, {}}, node,
            "00080020= 00080030= 00080050= 00080052=STUDY 00100010=Doe^Jane 00100020= 0020000d= 00200010="},
        {"patients without an ID are told from others when they have come",
            {vkPatientView, 0, {}, Row({{tag::PatientID, kWithoutValue.data()}})}, node,
            "00080052=PATIENT 00100010=* 00100020= 00880200=[]"},
        {"nobody's studies", {vkPatientView, 1, {nameless}, {}}, node, nullptr},
        {"those of a patient without name and ID", {vkPatientView, 1, {nameless}, {}}, database,
            "00080020= 00080030= 00080050= 00080052=STUDY 00100010=\"\" 00100020=\"\" 0020000d= 00200010="},
        {"series of no study", {vkPatientStudyView, 1, {jane}, {}}, node, nullptr},
        {"images",
            {vkPatientStudyView, 2,
                {Row({{tag::PatientID, "7"}, {tag::StudyInstanceUID, "1"}}),
                    Row({{tag::SeriesInstanceUID, "1.1"}})},
                {}},
            node, "00080018= 00080052=IMAGE 00100020=7 0020000d=1 0020000e=1.1 00200013="},
    };
    for (const Case& c : cases) {
        const auto identifiers = MakeFindRequest(c.request, c.rules);
        // Ends the test on a mismatch, before a null pointer on either side is used.
        ASSERT_EQ(identifiers != nullptr, c.identifiers != nullptr) << c.name;
        // Without a request there is nothing to compare, and a null text can't be compared with a
        // std::string.
        if (identifiers) {
            EXPECT_EQ(Describe(*identifiers).toStdString(), c.identifiers) << c.name;
        }
    }
}

TEST(Search, RequestsLeaveRoomForAnswersInAnyAlphabet)
{
    struct Case
    {
        const char* name;
        int depth;
        const char* characterSet; // a node may use it for what it answers
    };
    // UTF-8, ISO_IR 192, is declared where the name has only ASCII letters or doesn't fit Latin 1.
    // An umlaut that fits makes it ISO_IR 100. One level down the ID 7 identifies the patient, so
    // the same umlaut isn't sent and UTF-8 is declared again.
    const Case cases[] = {
        {"Mueller", 0, "ISO_IR 192"}, {"M\u00FCller", 0, "ISO_IR 100"}, // old nodes don't find it otherwise
        {"\u0418\u0432\u0430\u043D\u043E\u0432", 0, "ISO_IR 192"},
        {"M\u00FCller", 1, "ISO_IR 192"}, // the name isn't asked for any more
    };
    for (const Case& c : cases) {
        const TQueryItems patient =
            Row({{tag::PatientName, c.name}, {tag::PatientID, "7"}, {tag::StudyInstanceUID, "1"}});
        // At depth 0 the name is a search condition; at depth 1 it belongs to the row above.
        const FindRequest request = c.depth == 0
            ? FindRequest{vkPatientStudyView, 0, {}, Row({{tag::PatientName, c.name}})}
            : FindRequest{vkPatientStudyView, 1, {patient}, {}};
        const auto identifiers = MakeFindRequest(request, {.isNode = true});
        EXPECT_EQ(identifiers->GetString(tag::SpecificCharacterSet), c.characterSet) << c.name << c.depth;
        if (c.depth == 0) {
            EXPECT_EQ(identifiers->GetString(tag::PatientName), c.name);
        }
    }
}

TEST(Search, AnswersOfOtherPatientsAreDropped)
{
    // Builds an answer to a request for the studies of the patient and tells whether ReadAnswer
    // keeps it. A dropped answer is an empty optional.
    const auto isTaken = [](const TQueryItems& patient, const char* name, const char* id,
                             const char* birthDate = "") {
        const FindRequest request{vkPatientView, 1, {patient}, Row({{tag::StudyInstanceUID, ""}})};
        TDataset answer;
        answer.SetString(tag::StudyInstanceUID, "1.2");
        answer.SetString(tag::PatientName, name);
        answer.SetString(tag::PatientID, id);
        answer.SetString(tag::PatientBirthDate, birthDate);
        return ReadAnswer(answer, request).has_value();
    };
    // Case and empty name components at the end make no difference, so "Doe^John^^^" is the same
    // man. An ID in the answer shows that it is someone else, as the chosen patient has none.
    const TQueryItems withoutID = Row({{tag::PatientName, "DOE^JOHN"}, {tag::PatientID, ""}});
    EXPECT_TRUE(isTaken(withoutID, "Doe^John^^^", ""));
    EXPECT_FALSE(isTaken(withoutID, "DOE^JOHN", "12"));
    EXPECT_FALSE(isTaken(withoutID, "DOE^JOHNNY", ""));
    // Without an ID the date of birth helps to tell patients apart, but only where the answer has
    // one: a missing date is accepted, another date is not.
    const TQueryItems rex =
        Row({{tag::PatientName, "Rex"}, {tag::PatientID, ""}, {tag::PatientBirthDate, "20150101"}});
    EXPECT_TRUE(isTaken(rex, "Rex", "", "20150101"));
    EXPECT_TRUE(isTaken(rex, "Rex", ""));
    EXPECT_FALSE(isTaken(rex, "Rex", "", "20180101"));
    // With an ID an empty answer is accepted, but an ID that merely begins alike, 123 for 12, is
    // not.
    const TQueryItems withID = Row({{tag::PatientName, "DOE^JOHN"}, {tag::PatientID, "12"}});
    EXPECT_TRUE(isTaken(withID, "", "")) << "many nodes don't repeat what they were told";
    EXPECT_FALSE(isTaken(withID, "DOE^JOHN", "123"));

    // A node is sent an empty ID for this request, which also matches patients who have one. They
    // are sorted out here: the answer with "12" is dropped.
    const FindRequest nobodyWithID{
        vkPatientView, 0, {}, Row({{tag::PatientName, "Doe"}, {tag::PatientID, kWithoutValue.data()}})};
    for (const char* id : {"", "12"}) {
        TDataset answer;
        answer.SetString(tag::PatientName, "Doe");
        answer.SetString(tag::PatientID, id);
        EXPECT_EQ(ReadAnswer(answer, nobodyWithID).has_value(), *id == 0) << id;
    }
}

TEST(Search, FileNamesOfOthersLeadOutOfNoFolder)
{
    // An entry is a file name, with an optional part behind "@" that stays empty when missing.
    // Blanks around entries are cut off. Names with a slash or backslash, "..", and an empty name
    // are left out, so what remains can be appended to a folder without leading out of it.
    const std::vector<ArchivedFile> expected = {{"I0000123.001", "0007"}, {"I0000124", ""}};
    EXPECT_EQ(
        ParseArchivedFiles("I0000123.001@0007, I0000124 ,../../etc/passwd@1, C:\\x.dcm, .., @7"), expected);
}
