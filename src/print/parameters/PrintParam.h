// What a printer can do, and what it is asked for.
#pragma once

#include "interfaces/Serializer.h"
#include "print/parameters/FilmSize.h"
#include "print/parameters/PrintLists.h"

#include <array>
#include <map>
#include <vector>

// Choices that the user has stored under a name.
struct TPrintPreset
{
    QString name;
    std::array<QString, kPrintChoices> choices = {}; // by PrintList
    int numberOfCopies = 0;

    QString& operator[](PrintList list) { return choices[static_cast<int>(list)]; }
    const QString& operator[](PrintList list) const { return choices[static_cast<int>(list)]; }

    QString ToText() const;
    // Nothing when the text is no preset.
    static std::optional<TPrintPreset> FromText(const QString& text);

    bool operator==(const TPrintPreset&) const = default;
};

// The values of one list that a printer takes.
struct PrintValues
{
    QStringList allowed;
    QString current; // may be one that isn't allowed any more
    bool takesNumbers = false;

    bool operator==(const PrintValues&) const = default;
};

struct TPrintParam
{
    // The new printer allows everything that the lists know, and has chosen the first value of each.
    explicit TPrintParam(const QString& name = {});

    QString name;
    QString aeTitle = QStringLiteral("DEFAULT_AE_TITLE");
    QString host = QStringLiteral("127.0.0.1");
    int port = 104;

    int minDensity = 20; // hundredths of optical density; 0: the printer isn't asked for it
    int maxDensity = 300;
    int maxNumberOfCopies = 0;
    int numberOfCopies = 0;
    QString annotationDisplayFormatID = QStringLiteral("ANNOTATION"); // empty: no texts on the film
    std::array<QString, 6> annotationBoxes;

    // Somebody has chosen the medium; else the printer takes its own.
    bool hasMedium = false;
    bool hadMedium = false; // somebody had chosen one before, so each film size may have its own
    bool useDefinedSQLengths = true;
    bool useDefinedItemLengths = true;
    bool addGroupLengths = true;
    // This program only keeps these values in the file, for others that use them.
    bool supports12BitPrint = true;
    bool renderFullPages = false;
    bool useRequestedImageSize = true;
    bool sendProposedStudySQ = true;

    std::vector<TPrintPreset> presets;

    PrintValues& operator[](PrintList list) { return m_lists[static_cast<int>(list)]; }
    const PrintValues& operator[](PrintList list) const { return m_lists[static_cast<int>(list)]; }

    // A new value goes to the end. When the chosen one is taken away the first takes its place; but a film
    // size stays chosen.
    void Allow(PrintList list, const QString& value, bool isAllowed);
    // An empty value leaves the choice to the printer. Densities keep to what it takes: a number within its
    // limits, else one of the list. Display formats are grids of images; others are ignored.
    void Choose(PrintList list, const QString& value);

    // A film size that the printer doesn't have comes with its usual measures.
    TFilmSizeID GetFilmSize(const QString& id) const;
    void SetFilmSize(const TFilmSizeID& size);

    // The medium of the chosen film size; empty when the printer takes its own. The first medium that
    // somebody chooses holds for all film sizes that have it, a later one for the chosen film size.
    QString GetMedium() const;
    void ChooseMedium(const QString& medium);

    // False when there is one of that name.
    bool AddPreset(const TPrintPreset& preset);
    void MovePreset(int from, int to);
    TPrintPreset MakePreset(const QString& presetName) const; // of what is chosen
    // What the preset leaves open stays as it is. Only a chosen density gives way to the first one of its
    // list.
    void UsePreset(const TPrintPreset& preset);

    // What can't be read is left out and logged.
    void LoadFromIni(IDataReader& file, const QString& section);
    // Reads where the printer can be reached, and nothing else.
    void LoadAddress(IDataReader& file);
    void LoadPresets(IDataReader& file, const QString& section);
    // Takes over what others have changed in the file since it had the former parameters, which then become
    // those of the file. What was changed here stays.
    void LoadChanges(IDataReader& file, TPrintParam& former);
    // The presets with what other programs have changed in the file since it had the former ones.
    std::vector<TPrintPreset> JoinPresets(const TPrintParam& former, IDataReader& file) const;
    // Writes to the section that has the printer's name. When the former parameters are given, only what
    // differs from them is written.
    void SaveToIni(IDataWriter& file, const TPrintParam* former = nullptr) const;

    bool operator==(const TPrintParam&) const = default;

private:
    // The allowed values as the file has them: film sizes come with their measures.
    QStringList GetListTexts(PrintList list) const;

    std::array<PrintValues, kPrintLists> m_lists;
    std::map<QString, TFilmSizeID> m_filmSizes; // those whose measures or media aren't the usual ones
};
