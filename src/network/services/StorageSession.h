/*
 * A session belongs to one connection and does all its work inside Run, in the thread that calls
 * it. It shares the pause start with the receiver, which reads it from the listening thread.
 */
#pragma once

#include "network/messages/DIMSEServices.h"
#include "network/services/StorageReceiver.h"

// Serves one node that sends images, until it has gone.
class TStorageSession
{
public:
    TStorageSession(const ReceiverSettings& settings, const StoreImage& store, PauseStart& pauseStart,
        std::stop_token stop);

    // A busy receiver only says so.
    void Run(qintptr socket, bool isBusy);

private:
    void AnswerContexts();
    bool ServeNext();
    bool ServeStore(const TDimseMessage& request, std::uint8_t contextID);
    StoreStatus Store(TDicomStream& stream, const DatasetIdentity& identity) const;
    bool HasDiskSpace() const;
    bool Answer(const TDimseMessage& request, std::uint8_t contextID, std::uint16_t status);

    // These three are references, so what they refer to must outlive the session.
    const ReceiverSettings& m_settings;
    const StoreImage& m_store;
    PauseStart& m_pauseStart;
    TDIMSEServices m_services;
    // Counts only images that were stored successfully.
    int m_imageCount = 0;
};
