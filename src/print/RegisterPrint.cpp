#include "print/RegisterPrint.h"

#include "foundation/services/PluginServices.h"
#include "print/film/DicomPrinters.h"

void RegisterPrint()
{
    TPluginServices::Instance().Register(std::make_shared<TDICOMPrinterList>());
}
