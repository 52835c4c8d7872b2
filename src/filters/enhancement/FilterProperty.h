// Numbers by which the user tunes a filter.
#pragma once

#include <QString>

#include <optional>
#include <vector>

class IDataReader;
class IDataWriter;

struct FilterProperty
{
    // A value that is chosen in percent above or below a base.
    struct Relative
    {
        double base = 0;
        double percent = 0;
        int lowest = -50; // percent that the user can choose
        int highest = 50;
        int steps = 201; // of the slider

        friend bool operator==(const Relative&, const Relative&) = default;
    };

    QString name; // in files
    QString caption{};
    bool isWhole = false;  // a whole number
    bool isSwitch = false; // on when it isn't 0
    double value = 0;
    double minimum = 0;
    double maximum = 0;
    std::optional<Relative> relative{}; // in place of the value

    double GetValue() const;

    friend bool operator==(const FilterProperty&, const FilterProperty&) = default;
};

using FilterProperties = std::vector<FilterProperty>;

// 0 when there is none of that name.
double ValueOf(const FilterProperties& properties, const QString& name);

// Reads entries such as "Filter#000.Kernel" of the current section. One that is missing or damaged leaves its
// property.
void ReadProperties(const IDataReader& reader, const QString& key, FilterProperties& properties);
void WriteProperties(IDataWriter& writer, const QString& key, const FilterProperties& properties);
