// Reports about MR images of the breast, drawn by a filter that another program part brings along.
#pragma once

#include "interfaces/RegisteredInterface.h"

class ISeriesArea;
class IViewItem;

// What that filter offers beside its work on views. Main thread only.
class IMammaMRReportFilter : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{0EEFDBF9-1596-4662-A8D2-28C71FE71863}";

    // Shows the report in place of the series; false when there is none.
    virtual bool ApplyReport(ISeriesArea& area, IViewItem& view) = 0;
    virtual void RemoveReport(IViewItem& view) = 0;
};

// Reached by Supports on the view items that show such a report.
class IMammaMRReportView
{
public:
    virtual ~IMammaMRReportView() = default;
};
