#include "print/RegisterPrint.h"

#include "data/container/MeantImages.h"
#include "foundation/services/PluginServices.h"
#include "frame/actions/PluginManager.h"
#include "frame/gui/PatientViews.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"
#include "print/PrintTexts.h"
#include "print/film/DicomPrinters.h"
#include "print/preview/PrintPreviewDialog.h"

void RegisterPrint()
{
    const auto printers = std::make_shared<TDICOMPrinterList>();
    TPluginServices::Instance().Register(printers);
    TPluginServices::Instance().Register<IUnfinishedWork>(printers);
    GetPluginManager()->AddCommands({{.guid = "{FDC9253D-2CE9-40FC-9C10-59D9C79529AA}",
        .name = "actDicomPrint",
        .category = "Print",
        .caption = text::PrintCommand,
        .hint = text::PrintHint,
        .icon = "document-print",
        .keys = "Ctrl+P",
        .needs = CommandNeeds::Image,
        .run = [](const CommandContext& context) {
            const PatientViews chosen = KeepViewsOfPatient(
                GetViewsOf(FindMeantImages(ImageScope::Selected)), *context.view->GetDataItem());
            if (ConfirmWithoutOthers(chosen))
                PrintViews(chosen.views, context.window.GetWidget());
        }}});
}
