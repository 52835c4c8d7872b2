// A displayed DICOM image or picture.
#pragma once

#include "interfaces/DataItem.h"
#include "viewer/views/ViewItem.h"

class TDicomViewItem : public TViewItem
{
public:
    // Makes the buffers, the order of the filters and their first settings. The second step, since settings
    // need the shared pointer of their view.
    static std::shared_ptr<TDicomViewItem> Create(const std::shared_ptr<IDataItem>& image, int frame);

    bool UsesFilterThread() const override { return m_usesFilterThread; }

    // To be called when the image has other pixels from now on.
    void PixelsChanged();

    void Paint(QPainter& painter) override;
    void ViewPortChanged(IViewPort& viewPort) override;
    void Invalidate() override;
    void ReleaseMemory() override;
    void ReleaseBuffers() override;
    void Unlock() override;

    void SaveState() override;
    void LoadState() override;

private:
    TDicomViewItem(const std::shared_ptr<IDataItem>& item, const IImageItem& image, int frame);

    void CreateBuffers();
    void InitFilterSettings();
    std::shared_ptr<IImgBuffer> AllocBuffer(const IDualBuffer& buffer) const;
    void InvalidateBuffers() override;
    void ReleasePendingBuffers();

    bool LoadPixels(IImageItem& image);
    void PaintWithoutPixels(QPainter& painter, const IImageItem& image);
    void PaintAgainSoon();
    void LogFailure(const IImageItem& image, TAcquisitionStatus status);
    static bool ReloadChangedImage(IImageItem& image);
    void RemoveFailedInstance(const IImageItem& image);

    const QSize m_imageSize;
    const bool m_isColour;
    const bool m_usesFilterThread;
    std::shared_ptr<IDualBuffer> m_raw;         // grey images only
    std::shared_ptr<IDualBuffer> m_second16Bit; // grey images only
    std::shared_ptr<IDualBuffer> m_overlay;
    std::shared_ptr<IDualBuffer> m_backBuffer;
    std::atomic<bool> m_isReleasePending = false;
    int m_failedFrame = -1;            // the last frame whose failure was logged
    bool m_isReloaded = false;         // another view will take the place of this one
    std::vector<int> m_savedRevisions; // of the settings as they were opened or saved; main thread
};
