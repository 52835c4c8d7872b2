// The mark of the 3D cursor.
#pragma once

#include "filters/framework/ValueSetting.h"

#include <mutex>

struct ReferencePoint
{
    Vector3 point; // in the patient
    QString frameOfReferenceUID;
    int patientKey = -1; // some devices give all patients the same frame of reference

    friend bool operator==(const ReferencePoint&, const ReferencePoint&) = default;
};

struct ReferenceMarkValues
{
    static constexpr char kSettingName[] = "TReferenceMarkFS";

    std::optional<ReferencePoint> point;
};
using TReferenceMarkFS = TValueSetting<ReferenceMarkValues>;

// A large cross in the slices that the point lies in, a small one in others of the same patient and frame of
// reference. All views have one setting in common.
class TReferenceMarkFilter : public TFilter
{
public:
    TReferenceMarkFilter();

    void Finalize() override; // filter and setting hold each other: neither would be freed

    // Moves the mark in all views; nothing hides it. Main thread only.
    void SetPoint(const std::optional<ReferencePoint>& point);
    std::optional<ReferencePoint> GetPoint();

    std::shared_ptr<IFilterSetting> CreateFilterSetting() override;
    // None for images that lie in no frame of reference.
    std::shared_ptr<IFilterSetting> StartSetting(IViewItem& view) override;
    bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override;

private:
    // Any thread: thumbnails have views, too.
    std::shared_ptr<TReferenceMarkFS> SharedSetting();

    std::mutex m_mutex;
    std::shared_ptr<TReferenceMarkFS> m_setting; // made when it is first needed
};

// Raises when it isn't registered.
std::shared_ptr<TReferenceMarkFilter> GetReferenceMarkFilter();
