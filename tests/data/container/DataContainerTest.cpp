/*
 * Builds small trees of patients, studies, series and images in a TDataContainer2 and checks what
 * can be found, what remains after a removal and what gets reported. Images enter through the same
 * path everywhere: an identity is written into a fake image, identifiers are made from it, and the
 * series found or created for them takes the instance. Nothing is loaded in the background, so
 * each result can be checked right after the call. The tests compare pointers and keys, so that a
 * similar entry under the wrong patient doesn't pass.
 */
#include "data/container/DataContainer.h"

#include "data/container/Fakes.h"
#include "foundation/dicom/Dataset.h"

#include <QFile>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <list>

namespace {

class DataContainer : public testing::Test
{
protected:
    // The patient's text serves as both ID and name, and the series number is derived from the
    // study: study "2" gets series "2.1". Tests rely on this when they look for a series by its
    // number.
    std::shared_ptr<NumberedImage> Add(const QString& patient, const QString& study, const QString& instance)
    {
        auto image = std::make_shared<NumberedImage>();
        image->identity = {patient, patient, study, study + ".1", instance};
        const TDicomIdfrs identifiers = TDicomIdfrs::CreateForItem(*image);
        m_container.GetOrAddSeries(identifiers)->Add(std::make_shared<TInstance>(KeysOf(identifiers), image));
        return image;
    }

    TDataContainer2 m_container;
};

}

TEST_F(DataContainer, FindsWhatIdentifiersName)
{
    Add("P", "1", "1.1.1");
    const auto image = Add("Q", "2", "2.1.1");

    // Only the series number is set here, so the search has to do without a patient or a study.
    TDicomIdfrs anyPatient;
    anyPatient.SetSeriesInstanceUID("2.1");
    EXPECT_EQ(m_container.FindSeries(anyPatient)->Get(0)->GetDataItem(), image);

    // The patient has it in one place, wherever the identifiers look for it.
    const auto elsewhere = TDicomIdfrs::CreateForInstance("Q", "Q", "1", "1.1", "2.1.1");
    EXPECT_EQ(m_container.FindInstance(elsewhere)->GetDataItem(), image);
    // Patient P exists but has no study 2. The search must not go on to Q, who has an image with
    // just this number.
    const auto ofOther = TDicomIdfrs::CreateForInstance("P", "P", "2", "2.1", "2.1.1");
    EXPECT_EQ(m_container.FindInstance(ofOther), nullptr);
    EXPECT_EQ(m_container.FindStudy(TDicomIdfrs::CreateForStudy("P", "P", "2")), nullptr);
}

// The patient of each image, as its place in the tree and as its date of birth.
TEST_F(DataContainer, AnimalsOfOneNameWithoutIDStandApart)
{
    struct
    {
        const char* study;
        const char* birthDate;
        int animal;
    } const images[] = {{"rex.1", "20150101", 0}, {"rex.2", "20190101", 1}, {"rex.2", "", 1},
        {"rex.3", "20150101", 0}, {"rex.4", "20190101", 1}, {"rex.5", "", 2}, {"rex.2", "20190101", 1}};
    // Each image keeps a pointer to its header. A list leaves its elements where they are when it
    // grows, while a vector could move them and leave the pointers dangling.
    std::list<TDataset> headers;
    std::vector<std::shared_ptr<IDataItem>> items;
    for (const auto& [study, birthDate, animal] : images) {
        const auto image = std::make_shared<NumberedImage>();
        // There is no patient ID, and the name changes between "Rex" and "REX" from one image to
        // the next, so neither case nor the missing ID may split an animal in two.
        image->identity = {items.size() % 2 ? "REX" : "Rex", "", study, study, QString::number(items.size())};
        image->dataset = &headers.emplace_back();
        image->dataset->SetString(tag::PatientBirthDate, birthDate);
        const TDicomIdfrs identifiers = TDicomIdfrs::CreateForItem(*image);
        m_container.GetOrAddSeries(identifiers)->Add(std::make_shared<TInstance>(KeysOf(identifiers), image));
        items.push_back(image);
    }
    // The dates 2015 and 2019 make two animals. The undated image of rex.2 joins the one that has
    // this study already, and rex.5, with neither a date nor a known study, becomes the third.
    ASSERT_EQ(m_container.GetPatientsList().GetCount(), 3);
    for (std::size_t i = 0; i < items.size(); ++i) {
        const auto patient = m_container.GetPatientsList().Get(images[i].animal);
        const auto image = m_container.FindInstance(TDicomIdfrs::CreateForItem(*items[i]));
        ASSERT_TRUE(image) << i;
        EXPECT_EQ(image->GetKeys().patient, patient->GetKey()) << i;
        // Rows of the database have no date of birth for each study.
        const auto study = m_container.FindStudy(TDicomIdfrs::CreateForStudy("", "Rex", images[i].study));
        EXPECT_TRUE(study && study->GetPatient() == patient) << i;
    }
    // All three share name and missing ID, so the removal has to hit the second one alone. The
    // first must still have the key that its image gives.
    m_container.RemovePatient(m_container.GetPatientsList().Get(1)->GetIdentifiers());
    ASSERT_EQ(m_container.GetPatientsList().GetCount(), 2);
    EXPECT_EQ(m_container.GetPatientsList().Get(0)->GetKey(), GetPatientKey(*items[0]));
}

TEST_F(DataContainer, OnlyTheCurrentStudyStaysWhenItIsEmptied)
{
    const auto first = Add("P", "1", "1.1.1");
    const auto second = Add("P", "2", "2.1.1");
    const TDicomIdfrs current = TDicomIdfrs::CreateForItem(*second);
    // Both keys are set before anything is removed, as they decide which emptied study may stay:
    // study 1 goes with its image, study 2 remains with a count of 0.
    m_container.SetCurrentPatientKey(current.GetPatientKey());
    m_container.SetCurrentStudyKey(current.GetStudyKey());

    m_container.RemoveDataItem(first);
    m_container.RemoveDataItem(second);
    const auto patient = m_container.FindPatient(current);
    ASSERT_TRUE(patient);
    EXPECT_EQ(patient->GetCount(), 1);
    EXPECT_EQ(patient->Get(0)->GetKey(), current.GetStudyKey());
    EXPECT_EQ(patient->Get(0)->GetCount(), 0);
}

TEST_F(DataContainer, RemovedItemsTakeTheirFilesAlongOnlyWhenNobodyElseNeedsThem)
{
    const QTemporaryDir folder;
    for (int option = 0; option < 8; ++option) {
        QFile file(folder.filePath(QString::number(option)));
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        const auto image = Add("P", "1", QString::number(option));
        image->SetFileName(file.fileName());
        // Each round sets a single option bit, from 1 << 0 to 1 << 7. The file must be gone for
        // the four lowest bits and still be there for the four above.
        image->SetOptions(DataItemOptions::fromInt(1 << option));
        m_container.RemoveDataItem(image);
        EXPECT_EQ(file.exists(), option > 3) << option;
    }
}

TEST_F(DataContainer, UnsavedImagesAreThoseThatAreNowhereElse)
{
    const auto stored = Add("P", "1", "1");
    const auto fromMedium = Add("P", "1", "2");
    // Not being loaded isn't enough to count as unsaved: this image can be read from its medium
    // again, while the scanned one below, also not loaded, has to be reported.
    fromMedium->SetLoaded(false);
    fromMedium->SetOptions(DataItemOption::FromMedium);
    EXPECT_FALSE(m_container.HasUnsavedInstances());
    const auto scanned = Add("P", "1", "3");
    scanned->SetLoaded(false);
    scanned->SetOptions(DataItemOption::Scanned);
    ASSERT_EQ(m_container.GetUnsavedInstances().size(), 1u);
    EXPECT_EQ(m_container.GetUnsavedInstances()[0]->GetDataItem(), scanned);
}

TEST_F(DataContainer, DumpTellsWhoIsLoaded)
{
    const QTemporaryDir folder;
    Add("P", "1.2", "1");
    // The folder "new" doesn't exist yet, so the dump has to create it.
    m_container.DumpToText(folder.filePath("new/dump.txt"));
    QFile file(folder.filePath("new/dump.txt"));
    ASSERT_TRUE(file.open(QFile::ReadOnly));
    QStringList texts;
    // Cuts off what precedes the first ": " and keeps later ones, so that "Number of Patients: 1"
    // survives whole behind its prefix.
    for (const QByteArray& line : file.readAll().split('\n'))
        texts << QString(line).section(": ", 1);
    EXPECT_EQ(texts.mid(0, 4),
        QStringList({"Number of Patients: 1", "Patient[0] = P", "Number of Studies: 1",
            "Patient[0].Study[0] = 1.2"}));
}
