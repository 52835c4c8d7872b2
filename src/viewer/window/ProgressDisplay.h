// The bar in the status bar that shows how far a long operation has come.
#pragma once

#include "frame/gui/Progress.h"

#include <QProgressBar>

class TProgressDisplay : public QProgressBar, private IProgressListener
{
public:
    explicit TProgressDisplay(QWidget* parent)
        : QProgressBar(parent)
        , m_subscription(AddProgressListener(this))
    {
        setMaximumSize(160, 14);
        setTextVisible(false);
        hide();
    }

private:
    void ProgressChanged(std::optional<int> percent) override
    {
        setVisible(percent.has_value());
        setValue(percent.value_or(0));
    }

    Subscription m_subscription;
};
