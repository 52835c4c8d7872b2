// Draws thumbnails in the background.
#pragma once

#include "data/items/FactoryLookup.h"
#include "interfaces/GUIManager.h"
#include "interfaces/ThumbnailFiles.h"
#include "platform/Worker.h"
#include "viewer/studies/SmallPicRenderer.h"

#include <QHash>
#include <QSet>
#include <QTimer>

class TInstance;
class TSeries;

class IThumbnailListener
{
public:
    virtual ~IThumbnailListener() = default;
    // Called in the main thread. An image that can't be shown has a picture that says so.
    virtual void ThumbnailChanged(const IDataItem& item) = 0;
};

// One thread draws the thumbnails of loaded images, and after them those that are stored with each series, so
// that the study browser shows it without opening it. Unsaved images get a new one when the user has changed
// them.
class TThumbnails : public IThumbnailFiles,
                    public std::enable_shared_from_this<TThumbnails>,
                    private IGUIListener
{
public:
    static constexpr char IID[] = "{8E1B5C0D-3A57-4B0C-9B57-0D6F2A4C7E15}";

    // Pixels, and percent for the stored ones; kept within their limits. -1: as usual.
    TThumbnails(int size, int quality);
    ~TThumbnails() override;

    QString GetServiceName() const override { return QStringLiteral("Thumbnails"); }
    void Initialize() override;
    void Finalize() override; // ends the thread

    // Main thread: draws these next, in that order, unless they have a thumbnail. Of what the same one asked
    // for before, thumbnails that nobody else shows are dropped, and those to come aren't drawn.
    void Draw(const void* asker, const std::vector<std::shared_ptr<TInstance>>& images);
    Subscription AddListener(IThumbnailListener* listener) { return m_listeners.Add(listener); }

    void MakeFile(const QString& imageFile, const QString& thumbnailFile) override;
    bool IsIdle() const override { return m_worker.IsIdle(); }

private:
    struct Job
    {
        std::shared_ptr<IDataItem> item = {}; // null: the file is read
        FilterSettings settings = {};
        const void* asker = nullptr;
        bool isRenewed = false;
        QString imageFile = {};
        QString thumbnailFile = {};
        int tries = 0;
    };

    void ActiveSettingsChanged() override;
    void DropUnseen(const std::vector<std::weak_ptr<TInstance>>& former);
    void RenewChanged();
    void Renew(const TSeries& series);
    void MakeFileOf(const IDataItem& item);

    void Run(Job& job, const std::stop_token& stop);
    void DrawItem(const Job& job);
    void WriteFile(const Job& job);
    void Show(const std::shared_ptr<IDataItem>& item, const QImage& picture);
    void GiveUp(const Job& job, const QString& reason);
    void Forget(const Job& job);

    const int m_quality;
    ObserverList<IThumbnailListener> m_listeners;
    Subscription m_gui;
    QTimer m_settled; // runs out when the user has changed nothing for a while
    std::vector<std::weak_ptr<TSeries>> m_changed;
    std::map<const void*, std::vector<std::weak_ptr<TInstance>>> m_shown; // by asker

    std::mutex m_mutex;
    // Thumbnails that wait to be made, and the images that they are made from
    QHash<QString, QString> m_files;
    QSet<QString> m_checked; // thumbnails that were found to be of their series, or were made anew
    FactoryLookup m_factories;
    TWorker<Job> m_worker;
};
