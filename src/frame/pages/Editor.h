// The fields of configuration pages. Each shows a value and writes what the user makes of it, and only that:
// filling a field stores nothing.
#pragma once

#include "frame/config/ConfigValue.h"

#include <QIcon>

class QWidget;
struct ConfigFont;

struct Editor
{
    QWidget* widget = nullptr;
    std::function<void()> show = {};  // the stored value
    std::function<void()> store = {}; // what was typed, without waiting until the field is left
};

// Where a field reads and writes.
template <class T> struct Binding
{
    std::function<T()> get;
    std::function<void(const T&)> set;
};

template <class T> struct Choice
{
    QString name;
    T value;
    QIcon icon = {};
};

enum class TextKind
{
    Plain,
    UpperCase,
    Digits,
    Password,
    AETitle,        // of a DICOM node: may not be empty
    ExchangeFolder, // is made when it isn't there
    UsedFolder,     // may be empty
    UsedFile
};

// What a field offers beyond its value's type and limit.
template <class T> struct FieldOptions
{
    std::vector<Choice<T>> choices = {};
    // Names a stored value that is none of the choices.
    QString (*name)(const T&) = nullptr;
    std::optional<ConfigRange<T>> range = {}; // when it is to offer less than is valid
    int step = 1;
    QString unit = {};
    TextKind kind = TextKind::Plain;
    int maxLength = 32767;
};

// What a field shows for a value without a name.
QString DisplayText(int value);
QString DisplayText(double value);
QString DisplayText(const QString& value);
QString DisplayText(QTime value);
template <class E>
requires std::is_enum_v<E> QString DisplayText(E value)
{
    return DisplayText(static_cast<int>(value));
}

Editor MakeCheckBox(const QString& text, const Binding<bool>& value);
Editor MakeEditor(const Binding<int>& value, const FieldOptions<int>& options);
Editor MakeEditor(const Binding<QString>& value, const FieldOptions<QString>& options);
Editor MakeEditor(const Binding<QStringList>& value, const FieldOptions<QStringList>& options);
Editor MakeEditor(const Binding<QColor>& value, const FieldOptions<QColor>& options);
Editor MakeEditor(const Binding<ConfigFont>& value, const FieldOptions<ConfigFont>& options);

// A list of names. The current place is -1 for a value of another name.
struct NamedPlaces
{
    std::vector<std::pair<QString, QIcon>> names;
    std::function<int()> current;
    std::function<QString()> otherName;
    std::function<void(int)> choose;
};
Editor MakeChoice(NamedPlaces places);

template <class T> Editor MakeChoice(const Binding<T>& value, const FieldOptions<T>& options)
{
    NamedPlaces places;
    for (const Choice<T>& choice : options.choices)
        places.names.emplace_back(choice.name, choice.icon);
    places.current = [value, choices = options.choices] {
        const auto found = std::ranges::find(choices, value.get(), &Choice<T>::value);
        return found == choices.end() ? -1 : static_cast<int>(found - choices.begin());
    };
    places.otherName = [value, name = options.name] {
        return name ? name(value.get()) : DisplayText(value.get());
    };
    places.choose = [value, choices = options.choices](int place) { value.set(choices[place].value); };
    return MakeChoice(std::move(places));
}

// A text that only says something.
Editor MakeNote(std::function<QString()> text);
// What another program or thread last reported; looked up again every second. The hint has the details, which
// are parted by "; ".
Editor MakeStatus(std::function<QString()> text, std::function<QString()> details = {});

// A swatch of the colour.
QIcon ColorIcon(const QColor& color, const QSize& size);
// Nothing when the user chose none.
std::optional<QColor> ChooseColor(const QColor& color, QWidget* parent);
QString ChooseFolder(const QString& folder, QWidget* parent); // empty when the user chose none
