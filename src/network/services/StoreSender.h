#pragma once

#include "network/messages/DIMSEServices.h"
#include "network/services/StoreImages.h"

struct OpenedImage;

// Sends a list of files over one association. Raises EAbort with a text for the user.
class TStoreSender
{
public:
    TStoreSender(const TStoreImages& images, std::stop_token stop);
    ~TStoreSender();
    TStoreSender(const TStoreSender&) = delete;
    TStoreSender& operator=(const TStoreSender&) = delete;

    void Send(const StoreProgress& progress);

private:
    void RequestContexts();
    QString CheckContexts() const;
    void Report(int index, StoreOutcome outcome, const QString& error = {}) const;
    // The context of the stored transfer syntax, or of one in which the data set can be written anew; null
    // when the node takes none.
    const PresentationContext* FindContext(int index) const;
    std::unique_ptr<OpenedImage> Open(int index, const QString& transferSyntax) const;
    void OpenNext(int index);
    void SendFile(const QString& path, int index);
    void TakeAnswer(const QString& path);

    const TStoreImages& m_images;
    const QString m_place; // "host Port 104", for texts
    TDIMSEServices m_services;
    bool m_isBetweenMessages = true;
    std::unique_ptr<OpenedImage> m_next; // is opened while the node stores the image before it
};
