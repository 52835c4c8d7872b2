#pragma once

#include "database/connection/SqlFilter.h"
#include "interfaces/DataBase.h"

enum class ImageLevel
{
    Patient,
    Study,
    Series,
    Image
};

struct LevelTable
{
    QString levelName;    // "STUDY", as requests name it
    QString name;         // "dicstud"
    QString alias;        // by which statements call it: pat, stud, ser and inst
    QString parentColumn; // holds the id of the row above
};

const LevelTable& TableOf(ImageLevel level);
inline ImageLevel Above(ImageLevel level)
{
    return static_cast<ImageLevel>(static_cast<int>(level) - 1);
}

// The level of the most specific identifier given.
ImageLevel LevelOf(const TImageKeys& keys);

// What the keys select on that level, as conditions on pat, stud, ser and inst. Without the identifier of the
// level they select nothing. Those of the levels above only narrow when they are given.
TSqlFilter SelectByKeys(const TImageKeys& keys, ImageLevel level);

// The tables joined down to a level, as "FROM dicpat pat JOIN dicstud stud ...".
QString JoinedTables(ImageLevel level);
