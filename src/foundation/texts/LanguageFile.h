// The format of LANGUAGE.DAT: a text a line, as its number, a blank and the text.
#pragma once

#include <QString>

#include <functional>
#include <unordered_map>

// The number that a text begins with; 0 when it begins with none.
int LeadingNumber(QStringView text);

// Lines without number or text are skipped. A file that can't be read raises EInOutError.
void ForEachText(const QString& path, const std::function<void(int number, const QString& text)>& take);

// Adds the file's texts to those that are there; of several with one number the first stays.
void ReadLanguageFile(const QString& path, std::unordered_map<int, QString>& texts);
