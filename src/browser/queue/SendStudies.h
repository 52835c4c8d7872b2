// Sending from lists of studies.
#pragma once

#include "interfaces/DataBase.h"
#include "interfaces/UnfinishedWork.h"

#include <vector>

class QWidget;

// Asks where they go, and queues a job for each selected patient, study, series or image of the database in
// use. From a database that can't be written to they are sent at once, by the list of such jobs.
void SendStudies(const std::vector<TImageKeys>& rows, QWidget* parent);

// The jobs of the queue, for the user to watch, restart and delete.
void ShowSendQueue();

// Lists that are being sent at once would be lost with the program.
std::shared_ptr<IUnfinishedWork> UnfinishedSending();

// Closes the windows of both kinds of jobs. Part of shut-down.
void CloseSendWindows();
