#pragma once

#include "frame/config/ConfigBase.h"
#include "interfaces/DataBase.h"
#include "network/services/StorageReceiver.h"

#include <QTimer>

// Files the images that other DICOM nodes send in the workstation's own database, whichever one the user is
// looking at.
class TImageReceiver : private IConfigChangeNotification
{
public:
    // What is told of each image that the database has, in the main thread: patient ID and name, study,
    // series and instance UID, file, calling and called title, and "1" when it is new.
    using Notice = std::function<void(const QStringList& fields)>;

    // Told of each image that the database didn't have, before its sender gets the answer, in the thread of
    // the connection.
    using Arrival = std::function<void(const TUIDSet& image, const ReceivedImage& received)>;

    explicit TImageReceiver(Notice onReceived, Arrival onNew = {});
    ~TImageReceiver() override;

    // Begins as the configuration says, and follows its changes.
    void Start();
    void Stop();

    int GetPort() const { return m_receiver.GetPort(); } // 0 while nothing is received

private:
    void ConfigurationChanged(TConfigBase& sender, const QString& key) override;
    void ApplySettings();
    StoreStatus Store(const ReceivedImage& image) const;

    const Notice m_onReceived;
    const Arrival m_onNew;
    Subscription m_configuration;
    QTimer m_nextStart;
    QString m_fault;          // what keeps the port closed; written to the log once
    bool m_isChanged = false; // the settings have changed, and the user waits for the outcome
    TStorageReceiver m_receiver;
};
