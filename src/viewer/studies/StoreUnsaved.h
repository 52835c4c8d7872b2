// Images that were acquired or opened become stored ones.
#pragma once

#include <QString>

#include <memory>
#include <optional>

class IDataItem;
class TDataset;

// All that is needed to store an item in another thread than the main one.
class TUnsavedImage
{
public:
    explicit TUnsavedImage(const std::shared_ptr<IDataItem>& item);
    ~TUnsavedImage();
    TUnsavedImage(TUnsavedImage&&) noexcept;

    // In the database on display, with the elements that the image got here; answers in which file. Raises when
    // that fails, also when another image has taken the place of the one that was opened.
    QString Store() const;

private:
    std::shared_ptr<IDataItem> m_item;
    std::optional<QString> m_uid; // as the header has it; pictures of other kinds have none
    std::unique_ptr<TDataset> m_overrides;
};
