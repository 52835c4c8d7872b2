/*
 * Turns the UID of a DICOM storage class into a readable name or a short code, using one fixed
 * table. Both public functions go through Find, which takes off the root that the table leaves out
 * and compares the rest with each row in turn. A UID that isn't in the table gives a null row, and
 * each function puts its own fallback in place of it. Nothing here changes at run time, so the
 * calls need no order and share no state but the constant table.
 */
#include "data/reports/SOPClassNames.h"

#include <algorithm>
#include <iterator>

namespace {

// One row of the table. Find searches from front to back for an exact match, so the rows need no
// order: "4.1.1.88.34" stands near the end, far behind "4.1.1.88.33". If a uid stood in two rows,
// the first would win.
struct SOPClass
{
    // Written without the root and without a leading dot. A row with the full UID would never
    // match, since Find compares only what is left after the root.
    const char* uid; // behind "1.2.840.10008.5.1."
    // Shown to readers as it stands. Some names have a long dash, which isn't a Latin-1 character,
    // so this field has to be read as UTF-8.
    const char* name;
    // Plain ASCII, and not unique: "US" stands for both the single and the multi-frame ultrasound
    // class, so a code can't be turned back into a class. It is blank for classes without a code,
    // such as Enhanced CT.
    const char* modality;
};
// clang-format off
constexpr SOPClass kClasses[] = {
    {"1.27", "Stored Print Storage (Retired) SOP Class", "SP"},
    {"1.29", "Hardcopy Grayscale Image Storage (Retired) SOP Class", "HG"},
    {"1.30", "Hardcopy Color Image Storage (Retired) SOP Class", "HC"},
    {"4.1.1.1", "Computed Radiography Image Storage SOP Class", "CR"},
    {"4.1.1.1.1", "Digital X-Ray Image Storage – For Presentation SOP Class", "DX"},
    {"4.1.1.1.1.1", "Digital X-Ray Image Storage – For Processing SOP Class", "DP"},
    {"4.1.1.1.2", "Digital Mammography X-Ray Image Storage – For Presentation SOP Class", "DXm"},
    {"4.1.1.1.2.1", "Digital Mammography X-Ray Image Storage – For Processing SOP Class", "DPm"},
    {"4.1.1.1.3", "Digital Intra-Oral X-Ray Image Storage – For Presentation SOP Class", "DXo"},
    {"4.1.1.1.3.1", "Digital Intra-Oral X-Ray Image Storage – For Processing SOP Class", "DPo"},
    {"4.1.1.2", "CT Image Storage SOP Class", "CT"},
    {"4.1.1.2.1", "Enhanced CT Image Storage SOP Class", ""},
    {"4.1.1.3", "Ultrasound Multi-frame Image Storage (Retired) SOP Class", "USr"},
    {"4.1.1.3.1", "Ultrasound Multi-frame Image SOP Class", "US"},
    {"4.1.1.4", "MR Image Storage SOP Class", "MR"},
    {"4.1.1.4.1", "Enhanced MR Image Storage SOP Class", ""},
    {"4.1.1.4.2", "MR Spectroscopy Storage SOP Class", ""},
    {"4.1.1.5", "Nuclear Medicine Image Storage (Retired) SOP Class", "NMr"},
    {"4.1.1.6", "Ultrasound Image Storage (Retired) SOP Class", "USr"},
    {"4.1.1.6.1", "Ultrasound Image Storage SOP Class", "US"},
    {"4.1.1.7", "Secondary Capture Image Storage SOP Class", "SC"},
    {"4.1.1.7.1", "Multi-frame Single Bit Secondary Capture Image Storage SOP Class", "SCs"},
    {"4.1.1.7.2", "Multi-frame Grayscale Byte Secondary Capture Image Storage SOP Class", "SCb"},
    {"4.1.1.7.3", "Multi-frame Grayscale Word Secondary Capture Image Storage SOP Class", "SCw"},
    {"4.1.1.7.4", "Multi-frame True Color Secondary Capture Image Storage SOP Class", "SCc"},
    {"4.1.1.8", "Standalone Overlay Storage (Retired) SOP Class", "OV"},
    {"4.1.1.9", "Standalone Curve Storage (Retired) SOP Class", "CV"},
    {"4.1.1.9.1.1", "12-lead ECG Waveform Storage SOP Class", "TLE"},
    {"4.1.1.9.1.2", "General ECG Waveform Storage SOP Class", "ECG"},
    {"4.1.1.9.1.3", "Ambulatory ECG Waveform Storage SOP Class", "ECA"},
    {"4.1.1.9.2.1", "Hemodynamic Waveform Storage SOP Class", "WVh"},
    {"4.1.1.9.3.1", "Cardiac Electrophysiology Waveform Storage SOP Class", "WVc"},
    {"4.1.1.9.4.1", "Basic Voice Audio Waveform Storage SOP Class", "AUV"},
    {"4.1.1.10", "Standalone Modality LUT Storage (Retired) SOP Class", "ML"},
    {"4.1.1.11", "Standalone VOI LUT Storage (Retired) SOP Class", "VO"},
    {"4.1.1.11.1", "Grayscale Softcopy Presentation State Storage SOP Class", "PSg"},
    {"4.1.1.11.2", "Color Softcopy Presentation State Storage SOP Class", ""},
    {"4.1.1.11.3", "Pseudo-Color Softcopy Presentation State Storage SOP Class", ""},
    {"4.1.1.11.4", "Blending Softcopy Presentation State Storage SOP Class", ""},
    {"4.1.1.12.1", "X-Ray Angiographic Image Storage SOP Class", "XA"},
    {"4.1.1.12.1.1", "Enhanced XA Image Storage SOP Class", ""},
    {"4.1.1.12.2", "X-Ray Radiofluoroscopic Image Storage SOP Class", "RF"},
    {"4.1.1.12.2.1", "Enhanced XRF Image Storage SOP Class", ""},
    {"4.1.1.12.3", "X-Ray Angiographic Bi-Plane Image Storage (Retired) SOP Class", "XB"},
    {"4.1.1.20", "Nuclear Medicine Image Storage SOP Class", "NM"},
    {"4.1.1.66", "Raw Data Storage SOP Class", ""},
    {"4.1.1.66.1", "Spatial Registration Storage SOP Class", ""},
    {"4.1.1.66.2", "Spatial Fiducials Storage SOP Class", ""},
    {"4.1.1.67", "Real World Value Mapping Storage SOP Class", ""},
    {"4.1.1.77.1", "VL Image Storage (Retired)", "VLr"},
    {"4.1.1.77.2", "VL Multi-frame Image Storage – Trial (Retired) SOP Class", "VMr"},
    {"4.1.1.77.1.1", "VL Endoscopic Image Storage SOP Class", "VLe"},
    {"4.1.1.77.1.1.1", "Video Endoscopic Image Storage SOP Class", ""},
    {"4.1.1.77.1.2", "VL Microscopic Image Storage SOP Class", "VLm"},
    {"4.1.1.77.1.2.1", "Video Microscopic Image Storage SOP Class", ""},
    {"4.1.1.77.1.3", "VL Slide-Coordinates Microscopic Image Storage SOP Class", "VMs"},
    {"4.1.1.77.1.4", "VL Photographic Image Storage SOP Class", "VLp"},
    {"4.1.1.77.1.4.1", "Video Photographic Image Storage SOP Class", ""},
    {"4.1.1.77.1.5.1", "Ophthalmic Photography 8 Bit Image Storage SOP Class", ""},
    {"4.1.1.77.1.5.2", "Ophthalmic Photography 16 Bit Image Storage SOP Class", ""},
    {"4.1.1.77.1.5.3", "Stereometric Relationship Storage SOP Class", ""},
    {"4.1.1.88.11", "Basic Text SR SOP Class", "SRt"},
    {"4.1.1.88.22", "Enhanced SR SOP Class", "SRe"},
    {"4.1.1.88.33", "Comprehensive SR SOP Class", "SRc"},
    {"4.1.1.88.40", "Procedure Log Storage SOP Class", ""},
    {"4.1.1.88.50", "Mammography CAD SR SOP Class", "SRm"},
    {"4.1.1.88.59", "Key Object Selection Document SOP Class", "SRk"},
    {"4.1.1.88.65", "Chest CAD SR SOP Class", ""},
    {"4.1.1.88.67", "X-Ray Radiation Dose SR SOP Class", ""},
    {"4.1.1.104.1", "Encapsulated PDF Storage SOP Class", ""},
    {"4.1.1.128", "Positron Emission Tomography Image Storage SOP Class", "PI"},
    {"4.1.1.129", "Standalone PET Curve Storage (Retired) SOP Class", "PC"},
    {"4.1.1.481.1", "RT Image Storage SOP Class", "RI"},
    {"4.1.1.481.2", "RT Dose Storage SOP Class", "RD"},
    {"4.1.1.481.3", "RT Structure Set Storage SOP Class", "RS"},
    {"4.1.1.481.4", "RT Beams Treatment Record Storage SOP Class", "RTb"},
    {"4.1.1.481.5", "RT Plan Storage SOP Class", "RP"},
    {"4.1.1.481.6", "RT Brachy Treatment Record Storage SOP Class", "RTr"},
    {"4.1.1.481.7", "RT Treatment Summary Record Storage SOP Class", "RTs"},
    {"4.1.1.481.8", "RT Ion Plan Storage SOP Class", ""},
    {"4.1.1.481.9", "RT Ion Beams Treatment Record Storage SOP Class", ""},
    {"4.1.1.88.34", "Comprehensive 3D SR SOP Class", ""},
    {"4.1.1.88.35", "Extensible SR SOP Class", ""},
    {"4.1.1.88.68", "Radiopharmaceutical Radiation Dose SR SOP Class", ""},
    {"4.1.1.88.69", "Colon CAD SR SOP Class", ""},
    {"4.1.1.88.70", "Implantation Plan SR SOP Class", ""},
    {"4.1.1.88.71", "Acquisition Context SR SOP Class", ""},
    {"4.1.1.88.72", "Simplified Adult Echo SR SOP Class", ""},
    {"4.1.1.88.73", "Patient Radiation Dose SR SOP Class", ""},
    {"4.1.1.88.74", "Planned Imaging Agent Administration SR SOP Class", ""},
    {"4.1.1.88.75", "Performed Imaging Agent Administration SR SOP Class", ""},
    {"4.1.1.88.76", "Enhanced X-Ray Radiation Dose SR SOP Class", ""},
};
// clang-format on

const SOPClass* Find(const QString& uid)
{
    constexpr QLatin1String kRoot("1.2.840.10008.5.1.");
    const auto found = std::ranges::find_if(kClasses, [&](const SOPClass& known) {
        return uid.startsWith(kRoot) && QStringView(uid).sliced(kRoot.size()) == QLatin1String(known.uid);
    });
    // The result points into the constant table, so it stays valid for as long as the program runs
    // and nobody has to free it. Callers must test it for null.
    return found == std::end(kClasses) ? nullptr : found;
}

}

// Gives a sentence for readers in every case, never an empty text. Code that has to tell whether a
// class is known can't rely on the result being empty.
QString UIDToName(const QString& sopClassUID)
{
    const SOPClass* known = Find(sopClassUID);
    // fromUtf8 keeps the long dashes of names such as "Digital X-Ray Image Storage – For
    // Processing SOP Class"; reading the bytes as Latin-1 would show three wrong characters for
    // each dash.
    return known ? QString::fromUtf8(known->name) : QStringLiteral("Unknown SOP Class");
}

// An empty result has two meanings: the class isn't in the table, or it is there without a code.
// UIDToName tells the two apart. ShowImage treats them alike and writes "unknown image" for both.
QString UIDToModalityCode(const QString& sopClassUID)
{
    const SOPClass* known = Find(sopClassUID);
    // Latin-1 is enough here, since the codes are ASCII. Both branches end up as a QString that
    // owns its text.
    return known ? QLatin1String(known->modality) : QString();
}
