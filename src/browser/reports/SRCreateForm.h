// The window in which the user writes a short report about images.
#pragma once

#include "browser/reports/ReportTarget.h"
#include "browser/reports/TextReport.h"
#include "database/store/StoreChanges.h"
#include "foundation/texts/TextNumbers.h"
#include "viewer/studies/OpenReports.h"
#include "viewer/studies/Thumbnails.h"

#include <QDialog>
#include <QTimer>

#include <optional>

class IImageItem;
class IViewerWindow;
class QComboBox;
class QLabel;
class QLineEdit;
class QListWidget;
class QPlainTextEdit;
class QPushButton;

// Opens the window for the selected images of the active image's patient, or for the active image alone.
// There is one report at a time: what was typed stays until it is stored or discarded.
void WriteTextReport(IViewerWindow& window);

class TfrmSRCreate : public QDialog, private IThumbnailListener, private IStoreListener
{
public:
    using Images = std::vector<std::shared_ptr<IImageItem>>;

    explicit TfrmSRCreate(QWidget* parent);
    ~TfrmSRCreate() override;

    // All images are of one patient. When several of his studies are on display, the user chooses to which of
    // them the report belongs, and the newest one is chosen first. What was typed about one of them stays.
    // False when the user would rather keep what he has written about a study that isn't among them.
    bool ShowForImages(
        const std::shared_ptr<IImageItem>& active, const Images& images, const Images& onDisplay = {});

protected:
    void done(int result) override;
    void reject() override;

private:
    struct Study
    {
        QString databaseFile;
        TDBStudy record;

        bool IsReportedBy(const TReportTarget& target) const
        {
            return record.id == target.GetStudyID() && databaseFile == target.GetDatabaseFile();
        }
    };
    static std::vector<Study> FindStudies(const Images& images);

    QWidget* MakeHead();
    QWidget* MakeTexts();
    QPlainTextEdit* AddMemo(QWidget& parent, text::Number caption);
    void ChooseStudy(int index);
    void ImagesChanged() override { FollowNames(); }
    void FollowNames();
    void ShowNames(const TDBPatient& patient, const TDBStudy& study);
    void FillImageList(const Images& images);
    void DrawThumbnails(const Images& images);
    void ThumbnailChanged(const IDataItem& item) override;
    void UpdateControls();
    bool HasText() const;
    void Clear();
    TextReport Gather() const;
    void Create();
    void Created(const QString& error);

    std::vector<Study> m_studies;                  // that the user can choose, the newest first
    std::shared_ptr<const TReportTarget> m_target; // null before the first report
    std::vector<ReportedImage> m_images;
    QString m_patient; // as the user reads the name
    std::optional<TOpenReport> m_begun;
    bool m_isStoring = false;
    bool m_isFollowing = false; // the names of patient and study are being read
    QTimer m_follow;            // looks for corrections, of which other workstations don't tell
    Subscription m_changes;
    Subscription m_thumbnails;

    QLabel* m_patientName;
    QLabel* m_birthdate;
    QLabel* m_patientID;
    QComboBox* m_study;
    QComboBox* m_title;
    QComboBox* m_completion;
    QComboBox* m_verification;
    QLineEdit* m_observer;
    QLineEdit* m_organization;
    std::vector<QWidget*> m_verificationFields;
    std::vector<QWidget*> m_observerFields;
    QPlainTextEdit* m_history;
    QPlainTextEdit* m_findings;
    QPlainTextEdit* m_conclusion;
    QListWidget* m_list;
    QLabel* m_note;
    QPushButton* m_create;
};
