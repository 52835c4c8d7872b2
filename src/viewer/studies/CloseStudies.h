// Loaded images are closed.
#pragma once

#include <memory>

class QWidget;
class TSeries;

// All of them ask about unsaved images first, and do nothing when the user wants to keep them. What is still
// being loaded of it doesn't come any more.
void CloseSeries(const std::shared_ptr<TSeries>& series, QWidget* parent);
void ClosePatient(int patientKey, QWidget* parent);
void CloseAllPatients(QWidget* parent);
