// The question what becomes of images that aren't stored yet.
#pragma once

#include <QDialog>

#include <thread>

class QDialogButtonBox;
class QLabel;
class QProgressBar;
class QTreeWidget;
class TInstance;

// Lists the images, all ticked. With "OK" those that are ticked are stored while the dialog shows how far it
// is; it closes afterwards.
class TUnsavedDataDialog : public QDialog
{
    Q_OBJECT
public:
    using Images = std::vector<std::shared_ptr<TInstance>>;

    TUnsavedDataDialog(const Images& images, QWidget* parent);
    ~TUnsavedDataDialog() override;

    // After "OK"
    struct Stored
    {
        std::shared_ptr<TInstance> image;
        QString file;
    };
    struct Failure
    {
        std::shared_ptr<TInstance> image;
        QString reason;
    };
    const std::vector<Stored>& GetStored() const { return m_stored; }
    const std::vector<Failure>& GetFailures() const { return m_failures; }

    void accept() override; // stores
    void reject() override; // not while images are being stored

private:
    void AddRow(const TInstance& image);
    void SetAllChecked(bool checked);
    void ShowPreview();
    void TakeResult(const std::shared_ptr<TInstance>& image, const QString& file, const QString& error);
    void Finish();

    const Images m_images;
    std::vector<Stored> m_stored;
    std::vector<Failure> m_failures;
    QTreeWidget* m_list; // a row for each image
    QLabel* m_preview;
    QProgressBar* m_progress;
    QDialogButtonBox* m_buttons;
    std::jthread m_thread; // stores
};
