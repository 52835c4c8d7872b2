#!/usr/bin/python3
"""Writes the DICOM dictionary, from the one that pydicom carries: DictionaryTable.inc has its rows, TagNames.inc
the names by which the program calls the tags."""

import pathlib
import pydicom
from pydicom._dicom_dict import DicomDictionary, RepeatersDictionary

# The word that names begin with, by group. Groups that came later have none.
MODULES = {
    0x0000: "CMD", 0x0002: "META", 0x0004: "DIR", 0x0008: "ID", 0x0010: "PAT", 0x0018: "ACQ", 0x0020: "REL",
    0x0028: "IMG", 0x0032: "SDY", 0x0038: "VIS", 0x003A: "WAV", 0x0040: "PRC", 0x0050: "DEV", 0x0054: "NMI",
    0x0070: "GRP", 0x0088: "MED", 0x0100: "AUT", 0x0400: "SIGN", 0x2000: "BFS", 0x2010: "BFB", 0x2020: "BIB",
    0x2030: "BAB", 0x2040: "IOB", 0x2050: "PRES", 0x2100: "PJ", 0x2110: "PRINTER", 0x2120: "PQ", 0x2130: "PC",
    0x3002: "RT", 0x3004: "DVH", 0x3006: "SSET", 0x3008: "RT", 0x300A: "RT", 0x300C: "RT", 0x300E: "RT",
    0x301F: "PRV", 0x4008: "RES", 0x4FFE: "MAC", 0x5000: "CRV", 0x6000: "OLY", 0x7FE0: "PXL", 0xFFFA: "SIGN",
    0xFFFE: "DELIMITER",
}

# Representations that the data decides, and those of the standard that the program knows as UN.
REPRESENTATIONS = {
    "US or SS": "CT", "US or OW": "US", "US or SS or OW": "US", "OB or OW": "OW", "NONE": "DL",
    "OD": "UN", "OL": "UN", "OV": "UN", "SV": "UN", "UC": "UN", "UR": "UN", "UV": "UN",
}

# The private block of veterinary data.
VETERINARY = {
    0x301F1040: "Animal Address", 0x301F1050: "Customer Number", 0x301F1060: "Chip Number",
    0x301F1070: "Pedigree", 0x301F1080: "Tattoo Number",
}

# The program's own elements: in its database, and in the data sets of the patient list.
OWN = {
    0x79270001: "StudyFiles", 0x79270002: "SeriesFile", 0x79270003: "ImageFile", 0x79270100: "StudyState",
}


def entries():
    for tag, (vr, _, name, retired, _) in DicomDictionary.items():
        yield tag, "OT" if tag == 0x7FE00010 else REPRESENTATIONS.get(vr, vr), name, retired
    for mask, (vr, _, name, retired, _) in RepeatersDictionary.items():
        if mask.startswith(("50xx", "60xx")):
            yield int(mask.replace("x", "0"), 16), REPRESENTATIONS.get(vr, vr), name, retired
    for tag, name in VETERINARY.items():
        yield tag, "LO", name, ""


def row(tag, vr, name, retired):
    words = [MODULES.get(tag >> 16, ""), name.replace("'s ", " "), "(RET)" if retired else ""]
    text = " ".join(word for word in words if word).replace('"', "'")
    return f'{{0x{tag:08X}, VR::{vr}, "{text}"}},\n'


def names():
    for tag, (_, _, _, _, keyword) in DicomDictionary.items():
        yield tag, keyword
    for mask, (_, _, _, _, keyword) in RepeatersDictionary.items():
        if mask.startswith("60xx"):
            yield int(mask.replace("x", "0"), 16), keyword
    for tag, name in VETERINARY.items():
        yield tag, name.replace(" ", "")
    yield from OWN.items()


table = pathlib.Path(__file__).with_name("DictionaryTable.inc")
header = f"// Written by make_dictionary_table.py from the dictionary of pydicom {pydicom.__version__}.\n"
table.write_text(header + "".join(row(*entry) for entry in sorted(entries())), encoding="ascii")
constants = (f"inline constexpr DicomTag {name} = 0x{tag:08X};\n" for tag, name in sorted(names()) if name)
table.with_name("TagNames.inc").write_text(header + "".join(constants), encoding="ascii")
