#include "browser/correct/TextReport.h"

#include "browser/correct/SRCreateForm.h"
#include "database/StoreFixture.h"
#include "database/store/FoundImages.h"
#include "foundation/services/Messages.h"
#include "support/FullDisk.h"
#include "support/TestFiles.h"
#include "support/TestImageItem.h"
#include "support/WaitFor.h"

#include <QComboBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>

#include <gtest/gtest.h>

namespace {

// What a validator (package dicom3tools) finds, then the texts as pydicom reads them.
constexpr char kCheckReport[] = R"(
import subprocess, sys, pydicom
told = subprocess.run(['dciodvfy', sys.argv[1]], capture_output=True, text=True, errors='replace').stderr
print('\n'.join(line for line in told.split('\n') if line.startswith(('Error', 'Warning'))))
d = pydicom.dcmread(sys.argv[1])
print(d.PatientName, *(i.TextValue for i in d.ContentSequence if i.ValueType == 'TEXT'), sep='|')
)";

class TextReports : public StoreFixture
{
protected:
    const ScopedService<IDataBase> m_images{std::shared_ptr<IDataBase>(&m_store, [](IDataBase*) {})};
};

// With whom the only report of the study is stored.
QString PatientOfReport()
{
    for (const FoundImage& image : FindImages(SelectByKeys({.studyInstanceUID = "1.2.3"}, ImageLevel::Study)))
        if (image.record.modality == "SR")
            return image.record.patientName;
    return {};
}

}

TEST_F(TextReports, AreValidObjects)
{
    const char* const ct = "1.2.840.10008.5.1.4.1.1.2";
    TDBPatient patient;
    patient.patientName = "Doe^Jane";
    patient.patientID = "7";
    TDBStudy study;
    study.studyInstanceUID = "1.2.3";
    study.studyDate = QDate(2026, 1, 5);
    study.studyTime = QTime(10, 0);
    study.studyID = "1";
    TextReport report{.isComplete = true,
        .organization = "Clinic\\North",
        .history = " first\tline\nsecond ",
        .findings = QString::fromUtf8("Müller ≤ 3 mm²"),
        .images = {{ct, "1.2.3.1.1", "1.2.3.1", "1.2.3"}, {ct, "1.2.3.1.2", "1.2.3.1", "1.2.3"},
            {ct, "1.2.4.1.1", "1.2.4.1", "1.2.4"}}};
    const QString file = m_folder.filePath("report.dcm");
    const std::pair<const char*, QLocale::Language> cases[] = {
        {"House, Gregory", QLocale::German}, {"House \\ Wilson", QLocale::CentralKurdish}, {"", QLocale::C}};
    const auto restore = qScopeGuard([usual = QLocale()] { QLocale::setDefault(usual); });
    for (const auto& [observer, language] : cases) {
        QLocale::setDefault(language);
        report.verifiedBy = observer;
        WriteTextReport(report, patient, study, file);
        EXPECT_EQ(RunPython(kCheckReport, {file}).trimmed().toStdString(),
            "Doe^Jane|first    line\r\nsecond|Müller ≤ 3 mm²")
            << observer;
    }
}

// While it is written the patient is corrected, the disk is full for a while, and the user turns to another
// database.
TEST_F(TextReports, KeepTheirTextUntilTheyAreStored)
{
    Store({});
    const auto image = std::make_shared<TestImageItem>(
        PixelDescription{.rows = 8, .columns = 8, .photometricInterpretation = "MONOCHROME2"});
    image->identity = {"Doe^Jane", "7", "1.2.3", "1.2.3.4", "1.2.3.4.5"};
    image->SetLoaded(true);
    TfrmSRCreate form(nullptr);
    ASSERT_TRUE(form.ShowForImages(*image, {image}));
    auto* findings = form.findChildren<QPlainTextEdit*>().at(1);
    auto* create = form.findChild<QPushButton*>();
    EXPECT_EQ(TOpenReport::GetCount(), 0);
    findings->setPlainText("healed");
    EXPECT_EQ(TOpenReport::GetCount(), 1);
    ASSERT_TRUE(form.ShowForImages(*image, {image}));
    EXPECT_EQ(findings->toPlainText(), "healed") << "the command was given again";

    const auto fields = form.findChildren<QComboBox*>();
    for (QComboBox* field : fields)
        field->setCurrentIndex(1); // complete, and verified
    EXPECT_FALSE(create->isEnabled()) << "by nobody";
    for (QLineEdit* name : form.findChildren<QLineEdit*>())
        name->setText("House");
    EXPECT_TRUE(create->isEnabled());

    TSqlQuery(GetConnection(), "UPDATE dicpat SET tag00100010 = 'Roe^Jane'").Exec();
    {
        const TMessageAnswers user;
        const FullDisk disk(256);
        create->click();
        EXPECT_TRUE(WaitFor([&] { return !user.Texts().isEmpty(); }));
    }
    EXPECT_EQ(findings->toPlainText(), "healed");
    EXPECT_EQ(Count("dicinstance"), 1);
    {
        const QTemporaryDir otherDatabase;
        m_service.emplace(std::make_shared<TestApplication>(otherDatabase.path()));
        create->click();
        EXPECT_TRUE(WaitFor([] { return TOpenReport::GetCount() == 0; }));
    }
    m_service.emplace(m_application);
    EXPECT_EQ(PatientOfReport(), "Roe^Jane");
    EXPECT_EQ(findings->toPlainText(), "");
    for (const QComboBox* field : fields)
        EXPECT_NE(field->currentText(), "COMPLETE") << "the next one isn't";
}
