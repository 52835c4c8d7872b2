// The editor of the tone curves.
#pragma once

#include "frame/panels/ExtForm.h"
#include "interfaces/ToneCurve.h"

class QLabel;
class TCurveBox;

// Shows the curve of the active view. What is dragged belongs to the curve of that number at once, and to the
// view; it outlives the program when it is saved.
class TLutForm : public TExtForm
{
public:
    explicit TLutForm(QWidget* parent);

protected:
    void ShowView(const std::shared_ptr<IViewItem>& view) override;

private:
    void ChangeCurve(const ToneCurve& curve);
    void Save();
    void Reset();

    int m_number = 0; // 0, the straight line, can't be changed
    QLabel* m_title;
    TCurveBox* m_box;
};
