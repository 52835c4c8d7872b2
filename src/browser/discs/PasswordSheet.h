#pragma once

#include <QString>

#include <stop_token>

// What a patient needs to open his encrypted disc.
struct PasswordSheet
{
    QString mediumName;
    QString patientNames;
    QString birthDate; // as he reads it; empty when it isn't known
    QString password;
};

// Prints the sheet on the printer that is set up for such sheets, and asks for a printer the first time.
// False when the user chose none. Raises when the sheet can't be printed. Waits for the print server: not for
// the main thread.
bool PrintPasswordSheet(const PasswordSheet& sheet, const std::stop_token& stop);
// Lets the user choose the printer for password sheets.
void SetUpSheetPrinter(QWidget* parent);
