// The workstation's mailbox: takes files and notices from other programs.
#pragma once

#include "data/container/LoadActions.h"
#include "frame/config/ConfigBase.h"
#include "frame/link/PipeCom.h"
#include "frame/startup/InstanceChannel.h"
#include "platform/Worker.h"

#include <QTimer>

// It has no window of its own. Everything comes in the main thread; files are stored in the background.
class TMainForm : public QObject, private IConfigChangeNotification
{
    Q_OBJECT
public:
    explicit TMainForm(QObject* parent = nullptr);

    // Files an image into the image database, and shows it when somebody waits for it. The file is taken away
    // at once, so that its name is free for the next one. One that can't be stored is put aside. What isn't
    // stored when the program ends comes first at the next start.
    // False when it can't be taken over.
    bool ImportFile(const QString& file);
    // An image that was stored: patient ID and name, study, series and instance UID, file. Shown when
    // somebody waits for it.
    bool ImageReceived(QStringList fields); // false without a file

    // What comes before Start waits for it: nothing opens before the user has logged in. What comes after
    // Stop is dropped, but for files for import, which wait for the next start. False when the request can't
    // be met.
    bool TakeRequest(InstanceRequest request, const QStringList& values);

    // Begins to work for other programs.
    void Start();
    // Ends that, after what they sent for import has been stored.
    void Stop();

    // Tells the DICOM service program to read one of its settings again.
    void SendConfigurationChanged(const QString& name);

private:
    void Import(const QString& entry);
    void ImportLater(const QString& entry);
    void TellNotStored();
    void ConfigurationChanged(TConfigBase& sender, const QString& key) override;

    struct Request
    {
        InstanceRequest kind;
        QStringList values;
    };

    bool m_hasStarted = false;
    bool m_hasStopped = false;
    std::vector<Request> m_waiting;
    TPipeCom m_serviceLink;
    Subscription m_serviceSettings;
    Subscription m_mailSettings;
    QStringList m_notStored; // images of which the user doesn't know yet
    QTimer m_tellNotStored;
    bool m_isTelling = false;
    TWorker<QString> m_importer; // of entries of the import folder
};
