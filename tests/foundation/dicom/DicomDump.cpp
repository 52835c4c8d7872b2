/*
 * Writes DICOM objects as sorted lines of text, once from a TDicomObject and once from what
 * pydicom reads, so that a test can compare the two. The Python program and the C++ functions
 * build the same lines: both walk the elements, go down into the items of sequences with a growing
 * path, and shorten values to a digest. A change to the format on one side needs the same change
 * on the other.
 */
#include "foundation/dicom/DicomDump.h"

#include "support/TestFiles.h"

#include <QCryptographicHash>

namespace {

// Prints "FILE name" and then the lines of that file. Values are taken raw where pydicom still has
// them so, and those of big-endian files are turned to little endian, number by number: with a
// size of 2, 01 02 becomes 02 01. Representations listed in LATER are printed as UN. Private
// elements count as UN where the file doesn't tell their representation, except creators (LO) and
// group lengths (UL). An exception replaces all lines of its file by one ERROR line, and the next
// file is still read.
const char kProgram[] = R"(
import hashlib, sys
import pydicom
from pydicom.dataelem import RawDataElement
from pydicom.encaps import generate_pixel_data_frame
from pydicom.filebase import DicomBytesIO
from pydicom.filewriter import write_data_element
from pydicom.pixel_data_handlers.util import get_expected_length

LATER = {'OD': 8, 'OL': 4, 'OV': 8, 'SV': 8, 'UC': 1, 'UR': 1, 'UV': 8}
SIZES = {**LATER, 'AT': 2, 'FL': 4, 'OF': 4, 'SL': 4, 'UL': 4, 'FD': 8, 'SS': 2, 'US': 2, 'OW': 2}

def swapped(data, size):
    result = bytearray(data)
    for i in range(size):
        result[i::size] = data[size - 1 - i::size]
    return bytes(result)

def encoded(element):
    stream = DicomBytesIO()
    stream.is_little_endian = stream.is_implicit_VR = True
    write_data_element(stream, element)
    return stream.getvalue()[8:]

def dump(ds, path, lines, wide, implicit):
    for tag in list(ds.keys()):
        raw = ds.get_item(tag)
        known = ds[tag]
        vr = str(getattr(known.VR, 'value', known.VR))
        number = '%04X%04X' % (tag.group, tag.element)
        if vr == 'SQ':
            lines.append(f'{path}{number} SQ {len(known.value)} items')
            for i, item in enumerate(known.value):
                dump(item, f'{path}{number}[{i}].', lines, wide, implicit or item.is_implicit_VR)
            continue
        if tag.is_private and (implicit or raw.VR == 'UN'):
            vr = 'LO' if tag.is_private_creator else 'UN' if tag.element else 'UL'
        value = (raw.value or b'') if isinstance(raw, RawDataElement) else encoded(raw)
        if isinstance(raw, RawDataElement) and not raw.is_little_endian:
            value = swapped(value, 4 if number == '7FE00010' and wide else SIZES.get(vr, 1))
        if vr in LATER:
            vr = 'UN'
        if number == '7FE00010' and ds.is_implicit_VR and ds.get('BitsAllocated', 16) <= 8:
            vr = 'OB'  # pydicom says OW; no byte depends on it
        if number == '00283006' and implicit:
            vr = 'US'  # the same
        lines.append(f'{path}{number} {vr} {len(value)} {hashlib.md5(value).hexdigest()[:8]}')

def frames(ds, lines):
    if 'PixelData' not in ds or 'BitsAllocated' not in ds or ds.BitsAllocated == 1:
        return
    try:
        count = int(ds.get('NumberOfFrames') or 1)
    except ValueError:
        count = ds.NumberOfFrames = 1
    data = ds.PixelData
    if ds['PixelData'].is_undefined_length:
        parts = list(generate_pixel_data_frame(data, count))
    else:
        if not ds.is_little_endian:
            data = swapped(data, max(ds.BitsAllocated // 8, 1 if ds['PixelData'].VR == 'OB' else 2))
        size = get_expected_length(ds) // count
        parts = [data[i * size:][:size] for i in range(count)]
    for i, part in enumerate(parts):
        lines.append(f'frame {i} {len(part)} {hashlib.md5(part).hexdigest()[:8]}')

for name in sys.argv[1:]:
    lines = []
    try:
        ds = pydicom.dcmread(name, force=True)
        dump(ds.file_meta, '', lines, False, False)
        dump(ds, '', lines, ds.get('BitsAllocated') == 32, ds.is_implicit_VR)
        frames(ds, lines)
    except Exception as e:
        lines = ['ERROR ' + repr(e).replace('\n', ' ')]
    print('FILE', name)
    print('\n'.join(lines))
)";

// The first eight hexadecimal digits of the MD5, as hexdigest()[:8] gives them in the program
// above.
QString Digest(const QByteArray& bytes)
{
    return QString::fromLatin1(QCryptographicHash::hash(bytes, QCryptographicHash::Md5).toHex().first(8));
}

// A sequence gets a line with its number of items instead of a digest; its content follows in the
// lines of its items.
void Dump(const TDataset& dataset, const QString& path, QStringList& lines)
{
    for (const auto& element : dataset) {
        const QString start = path + QString::asprintf("%08X ", element->GetTag());
        if (const TSequence* sequence = element->GetSequence()) {
            lines << QStringLiteral("%1SQ %2 items").arg(start).arg(sequence->GetCount());
            // chopped(1) removes the space behind the tag: "00081140 " becomes "00081140[0]." for
            // the first item, and the tags inside are appended to that.
            for (int i = 0; i < sequence->GetCount(); ++i)
                Dump(sequence->GetItem(i), QStringLiteral("%1[%2].").arg(start.chopped(1)).arg(i), lines);
            continue;
        }
        const QByteArray& value = element->GetRawData();
        lines << QStringLiteral("%1%2 %3 %4")
                     .arg(start, VRName(element->GetVR()).data())
                     .arg(value.size())
                     .arg(Digest(value));
    }
}

}

QStringList Dump(const TDicomObject& object)
{
    QStringList lines;
    // Images with one bit per pixel get no frame lines, as in the Python program; without that
    // condition these files would differ.
    for (std::size_t i = 0; i < object.GetFrames().size() && object.GetPixelDescription().bitsAllocated > 1;
         ++i) {
        const QByteArray bytes = object.ReadFrameBytes(int(i));
        lines << QStringLiteral("frame %1 %2 %3").arg(i).arg(bytes.size()).arg(Digest(bytes));
    }
    Dump(object.Data(), {}, lines);
    // Frames come first here and last in the program's output; sorting both sides makes the order
    // irrelevant.
    lines.sort();
    return lines;
}

std::map<QString, QStringList> DumpWithPydicom(const QStringList& files)
{
    std::map<QString, QStringList> dumps;
    QStringList* lines = nullptr;
    for (const QByteArray& line : RunPython(kProgram, files).split('\n')) {
        // No other line can begin with "FILE ": they start with a tag, "frame" or "ERROR". The
        // entry is made at once, so a file without elements still gets an empty list, and what is
        // printed before the first name is ignored.
        if (line.startsWith("FILE "))
            lines = &dumps[QString::fromUtf8(line.sliced(5))];
        else if (lines && !line.isEmpty())
            *lines << QString::fromUtf8(line);
    }
    for (auto& [file, dump] : dumps)
        dump.sort();
    return dumps;
}
