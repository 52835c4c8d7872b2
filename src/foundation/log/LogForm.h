// The log window of the program.
#pragma once

#include "foundation/log/DBGWindow.h"

#include <QDialog>

class QComboBox;

class TLogForm : public QDialog
{
    Q_OBJECT
public:
    explicit TLogForm(std::shared_ptr<TLogChannels> channels, QWidget* parent = nullptr);

    // Shows the channel "Errors and Warnings": in front when the window is open already, else above
    // everything.
    void ShowErrors();

protected:
    void hideEvent(QHideEvent* event) override;

private:
    void FillSelector();

    QComboBox* m_observerSelect;
    TDBGWindow* m_view;
};
