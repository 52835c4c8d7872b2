/*
 * Lists the kinds of scanners in a constant table and binds the settings of one kind to its own
 * section of the ini file. The maker, model and version in the table are just defaults for what is
 * written into images: an entry in the file replaces them. The table is static, so the span stays
 * valid for as long as the program runs.
 */
#include "frame/config/exchange/ScannerSettings.h"

#include <array>

std::span<const ScannerKind> ScannerKinds()
{
    // The place in the table has to be the type minus 1, as TScanConfig finds the settings that
    // way. A new kind goes to the end, and the limit of ScannerType has to grow with it.
    static constexpr std::array kKinds{
        ScannerKind{1, "1", "VistaScan", "Dürr GmbH", "VistaScan"},
        ScannerKind{2, "2", "Varian", "Varian", "Pleora"},
        ScannerKind{3, "3", "Thales", "Thales", "FlashScan"},
        ScannerKind{4, "4", "Crystal LT", "Xcan AG", "CrystalLT"},
        ScannerKind{5, "5", "iCRco", "iCR", "iCRco"},
        ScannerKind{6, "6", "Kodak POC", "Orex", "Orex-CR", "2.5"},
        ScannerKind{7, "7", "ScanX", "Air Techniques Inc", "ScanX"},
        ScannerKind{8, "8", "alpha 4600", "Betschart AG", "alpha 4600"},
        ScannerKind{9, "9", "Samsung", "Samsung", "DaVinci"},
        ScannerKind{10, "10", "Alara", "Alara", "Alacrity"},
        ScannerKind{11, "11", "Microtek", "Microtec", "Microtec"},
        ScannerKind{12, "12", "TWAIN"},
        ScannerKind{13, "13", "Vidar", "Vidar", "Vidar"},
        ScannerKind{14, "14", "Generic", "Generic", "Generic"},
        ScannerKind{15, "15", "Korvu DR Console"},
    };
    return kKinds;
}

ScannerSettings::ScannerSettings(TConfigBase* owner, const ScannerKind& kind)
    : ScanExePath(owner, kind.section, "ScanExePath", {}, PathSetting({.notice = "ScannerExePath"}))
    , ImagePath(owner, kind.section, "ImagePath", {}, PathSetting({.notice = "ScannerImagePath"}))
    , ManufacturerName(owner, kind.section, "ManufacturerName", QString::fromUtf8(kind.manufacturer))
    , ManufacturerModelName(owner, kind.section, "ManufacturerModelName", QString::fromUtf8(kind.model))
    , VersionInfo(owner, kind.section, "VersionInfo", QString::fromUtf8(kind.version))
{
}
