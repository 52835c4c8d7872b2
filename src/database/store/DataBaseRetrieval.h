/*
 * Keeps the callbacks and the count of a retrieval that runs wholly within Execute. The callbacks
 * have to be set before that call, and those left empty are skipped.
 */
#pragma once

#include "database/store/FoundImages.h"

// Hands out images of the current database.
class TDataBaseRetrieval : public IDataBaseRetrieval
{
public:
    explicit TDataBaseRetrieval(MediaRequestor requestor);

    void SetOnLevelItem(std::function<void(const TDataset&, int)> onLevelItem) override
    {
        m_onLevelItem = std::move(onLevelItem);
    }
    void SetOnFile(std::function<void(const QString&, const std::shared_ptr<IFullPath>&)> onFile) override
    {
        m_onFile = std::move(onFile);
    }
    void SetOnRecord(
        std::function<void(const TImageRecord&, const std::shared_ptr<IFullPath>&)> onRecord) override
    {
        m_onRecord = std::move(onRecord);
    }
    void SetOnEnd(std::function<void()> onEnd) override { m_onEnd = std::move(onEnd); }
    void Execute(const TDataset& identifiers) override;
    // Belongs to the latest Execute and is valid from its first callback on.
    int GetItemCount() const override { return m_itemCount; }

private:
    // Kept with the object, so that one locator serves all runs of Execute.
    TImageLocator m_locator;
    std::function<void(const TDataset&, int)> m_onLevelItem;
    std::function<void(const QString&, const std::shared_ptr<IFullPath>&)> m_onFile;
    std::function<void(const TImageRecord&, const std::shared_ptr<IFullPath>&)> m_onRecord;
    std::function<void()> m_onEnd;
    // Stays 0 until Execute has searched.
    int m_itemCount = 0;
};
