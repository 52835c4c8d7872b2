/*
 * Hands the answers of a search one by one to a callback, which can stop the rest through its bool
 * argument.
 */
#pragma once

#include "database/store/ImageSelection.h"

// Searches the current database.
class TDataBaseFind : public IDataBaseFind
{
public:
    explicit TDataBaseFind(std::function<void()> onLimitReached);

    void SetOnResponse(std::function<void(TDataset&, bool&)> onResponse) override
    {
        m_onResponse = std::move(onResponse);
    }
    void Execute(TViewKind viewKind, int depth, const TDataset& request) override;

private:
    // Called after the last answer, if the limit cut the list.
    std::function<void()> m_onLimitReached;
    std::function<void(TDataset&, bool&)> m_onResponse;
};
