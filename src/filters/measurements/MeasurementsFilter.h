// Draws what the user has measured, and is the tool that he measures with.
#pragma once

#include "filters/measurements/MeasurementTool.h"

#include <map>
#include <mutex>
#include <set>

class TMeasurementsFilter : public TFilter, public TMeasurementTool
{
public:
    TMeasurementsFilter();

    std::shared_ptr<IFilterSetting> CreateFilterSetting() override;
    bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override;
    bool IsApplicable(IViewPort& viewPort, const MouseInput& input) const override
    {
        return GetEnabled() && HasUseFor(viewPort, input);
    }

    // While the images of an area play like a film nothing is drawn on them. Main thread only.
    void SetPlaying(const ISeriesArea& area, bool isPlaying);

    void MouseUp(IViewPort& viewPort, const MouseInput& input) override;

protected:
    void Deactivate() override { Take(nullptr); }

private:
    bool IsPlaying(const IViewPort* viewPort) const;

    mutable std::mutex m_mutex;
    std::map<const ISeriesArea*, std::set<const IViewPort*>> m_playing; // pointers are only compared
};

std::shared_ptr<TMeasurementsFilter> GetMeasurementsFilter(); // raises when it isn't registered
