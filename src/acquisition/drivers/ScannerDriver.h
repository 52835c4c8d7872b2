// The makers' scanners: a row of the table in ScannerDrivers.cpp each.
//
// The user presses Scan; the maker's program is started, and leaves its images in a folder. When it ends, or
// sends its message, each of them is read, becomes a DICOM file of the patient and study for whom the scan
// was made, and moves to the backup. A row says what is special about its scanner, everything else exists
// once.
#pragma once

#include "acquisition/images/ScannedImage.h"
#include "acquisition/run/ScanOrder.h"

#include <stop_token>

// How a maker's program is asked for images.
struct ScannerCall
{
    QString program; // empty: no program is started, and the images are those that lie in the folder
    QStringList arguments = {};
    // The program takes this file away when the images are there, and may stay open. Empty: it ends then.
    QString jobFile = {};
    // This file is there while the program runs. Then the program isn't started again: it only has to find
    // its job.
    QString runningFile = {};
};

// What others tell of the newest exposure, when the maker's program doesn't know it.
struct Exposure
{
    std::vector<std::pair<DicomTag, QString>> values = {};
    QStringList problems = {}; // texts for the user; the images come nevertheless
};

// What a message of a maker's program stands for.
enum class ScannerMessage
{
    ImagesAreThere,
    Nothing
};

struct ScannerDriver
{
    int type;             // as the settings name it
    const char* modality; // of the images
    // The names of image files, as "*.TIF". A file that is the side file of an image found before is no image
    // itself.
    QStringList masks;
    // The files that go to the backup together with an image: ".ini" stands for the one with the name of the
    // image, all others lie in its folder, as "Bodypart.dat" or "*.xml".
    QStringList sideFiles = {};

    // Reads an image. Raises EAbort, with a text for the user, for a file that is none. Called in a thread.
    ScannedImage (*read)(const ScanFile& file);

    // The program's only argument: a file in the image folder, or that folder itself ("").
    const char* argument = nullptr;
    // Makes the call of a program that asks for more than one argument. Called in the main thread.
    ScannerCall (*call)(const ScanOrder& order) = nullptr;
    // Takes over what the maker's own settings say, such as the image folder.
    void (*setUp)(ScannerSetup& scanner) = nullptr;
    // Where the program left the images when its image folder holds none.
    QString (*otherFolder)(const ScannerSetup& scanner) = nullptr;

    // The name of the message by which the program tells that images are there, as "WM_VARIAN". They are also
    // fetched when the program ends.
    const char* message = "";
    // Null: every message tells that images are there.
    ScannerMessage (*understand)(qint64 word, qint64 number) = nullptr;

    // Finds the exposure of the newest image, which may lie in a backup. Called in a thread, before the
    // images are read.
    Exposure (*getExposure)(
        const ScanOrder& order, const QString& image, const std::stop_token& stop) = nullptr;

    // Writes the patient, the study and all else that isn't known from the maker's file.
    void (*describe)(TDataset& image, const ScanOrder& order, const ScannerDriver& driver) = DescribeScan;

    QStringList leftovers = {};    // endings as ".bmp", of files beside an image that are deleted with it
    bool namesWorkstation = false; // as the software that made the image
};

// Null for a type that there is no driver for.
const ScannerDriver* FindScannerDriver(int type);
// Whether the program of any of them sends a message of that name.
bool IsScannerMessage(const QString& name);
