#pragma once

#include <QStringList>

class QProcess;

// Starts a program of the data folder. Scripts that came with the installation aren't marked as programs.
void StartInstalled(QProcess& process, const QString& program, const QStringList& arguments);
