// The question what becomes of images that aren't stored yet.
#pragma once

#include <QDialog>

#include <functional>
#include <memory>
#include <thread>

class QDialogButtonBox;
class QLabel;
class QProgressBar;
class QTreeWidget;
class QTimer;
class IImageImporter;
class TInstance;

// Lists the images; those that would be lost are ticked. With "OK" those that are ticked are stored while the
// dialog shows how far it is; it closes afterwards. When all are, those that come meanwhile are stored too.
class TUnsavedDataDialog : public QDialog
{
    Q_OBJECT
public:
    using Images = std::vector<std::shared_ptr<TInstance>>;

    // Images that have come since the last call, and whether more of them will.
    struct Newcomers
    {
        Images images;
        bool areMoreComing = false;
    };
    using FindNewcomers = std::function<Newcomers()>;
    using WouldBeLost = std::function<bool(const std::shared_ptr<TInstance>& image)>;

    TUnsavedDataDialog(
        const Images& images, WouldBeLost wouldBeLost, FindNewcomers findNewcomers, QWidget* parent);
    ~TUnsavedDataDialog() override;

    const Images& GetImages() const { return m_images; }
    // After "OK", also when the user didn't wait for the last ones
    struct Stored
    {
        std::shared_ptr<TInstance> image;
        QString file;
    };
    struct Failure
    {
        std::shared_ptr<TInstance> image;
        QString reason; // empty when the user has cancelled it
    };
    const std::vector<Stored>& GetStored() const { return m_stored; }
    const std::vector<Failure>& GetFailures() const { return m_failures; }

    void accept() override; // stores
    void reject() override; // not while images are being stored

private:
    void AddRow(const std::shared_ptr<TInstance>& image);
    void TellWhatWouldBeLost();
    void AddNewcomers();
    void SetAllChecked(bool checked);
    void ShowPreview();
    void Store(const Images& images);
    void StoreNewcomers(bool areMoreComing);
    void TakeResult(const std::shared_ptr<TInstance>& image, const QString& file, const QString& error);
    void Finish();

    Images m_images;
    const WouldBeLost m_wouldBeLost;
    const FindNewcomers m_findNewcomers;
    std::size_t m_asked = 0; // how many of m_images the user has decided on; 0 before "OK"
    std::shared_ptr<IImageImporter> m_importer;
    std::vector<Stored> m_stored;
    std::vector<Failure> m_failures;
    QLabel* m_explanation;
    QTreeWidget* m_list; // a row for each image
    QLabel* m_preview;
    QProgressBar* m_progress;
    QDialogButtonBox* m_buttons;
    QTimer* m_timer;       // looks for newcomers
    std::jthread m_thread; // stores
};
