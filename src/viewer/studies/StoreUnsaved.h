// Images that were acquired or opened become stored ones.
#pragma once

#include <QString>

#include <memory>

class IDataItem;
class TDataset;

// All that is needed to store an item in another thread than the main one.
class TUnsavedImage
{
public:
    explicit TUnsavedImage(IDataItem& item);
    ~TUnsavedImage();
    TUnsavedImage(TUnsavedImage&&) noexcept;

    // In the database on display, with the elements that the image got here. Returns the stored file; raises
    // when that fails.
    QString Store() const;

private:
    QString m_fileName;
    bool m_isDicom;
    std::unique_ptr<TDataset> m_overrides;
};
