// Sending from lists of studies.
#pragma once

#include "interfaces/DataBase.h"

#include <memory>
#include <vector>

class QWidget;
class TStoreImages;

// Asks where they go, and queues a job for each selected patient, study, series or image of the database in
// use.
void SendStudies(const std::vector<TImageKeys>& selection, QWidget* parent);

// The same for files of discs and other databases that can't be written to: they are sent at once, and only
// as long as the program runs. The lists bear patient and study date; the station is filled in here.
void SendFiles(std::vector<std::unique_ptr<TStoreImages>> lists, QWidget* parent);

// The jobs of the queue, for the user to watch, restart and delete.
void ShowSendQueue();

// Closes the windows of both kinds of jobs. Part of shut-down.
void CloseSendWindows();
