/*
 * Makes the 16-bit grey values of a frame in two steps: the filters run in turn into a buffer of
 * their own, then each value goes through the table into memory without gaps. With no filters the
 * frame is read directly, without a copy. The frame stays locked for reading throughout.
 */
#include "export/GreyPixels.h"

#include "filters/enhancement/PropertiesFilter.h"
#include "frame/services/ServiceAccessors.h"
#include "platform/Exception.h"
#include "platform/ParallelRows.h"

QByteArray RenderGreyPixels(IViewItem& view, const FrameInMemory& frame, const Enhancements& enhancements,
    const std::vector<std::uint16_t>& table)
{
    IImgBuffer& source = frame.Pixels();
    const int width = source.GetWidth();
    const int height = source.GetHeight();
    const ReadGuard guard(source.GetSync());
    std::shared_ptr<IImgBuffer> enhanced;
    if (!enhancements.empty()) {
        enhanced = GetBufferAllocator()->AllocImgBuffer(width, height, 2);
        // A failed allocation and a failed filter end alike, in the exception below.
        const bool isDone = enhanced
            && ApplyInTurn(
                int(enhancements.size()), source, *enhanced, [&](int step, IImgBuffer& from, IImgBuffer& to) {
                    IFilterSetting& setting = *enhancements[step];
                    return setting.GetFilter().ApplyFilter(&view, &from, to, &setting);
                });
        if (!isDone)
            throw Exception(QStringLiteral("Failed to render image to pixeldata buffer."));
    }

    IImgBuffer& result = enhanced ? *enhanced : source;
    QByteArray pixels(std::int64_t{width} * height * 2, Qt::Uninitialized);
    auto* const target = reinterpret_cast<std::uint16_t*>(pixels.data());
    // Each band writes its own rows alone. The table is indexed by the pixel value without a
    // check, so it needs an entry for each value that can occur.
    ForRowBands(height, std::int64_t{width} * height, [&](int begin, int end) {
        for (int y = begin; y < end; ++y)
            std::ranges::transform(result.GetWords(y), target + std::int64_t{y} * width,
                [&](std::uint16_t value) { return table[value]; });
    });
    return pixels;
}
