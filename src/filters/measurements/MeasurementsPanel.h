// The panel "Measurements".
#pragma once

#include "foundation/texts/TextNumbers.h"
#include "frame/panels/ExtForm.h"

class QVBoxLayout;
class TGridGroup;

// All tools of measuring as buttons, in groups.
class TMeasureForm : public TExtForm
{
public:
    explicit TMeasureForm(QWidget* parent);

protected:
    void ShowView(const std::shared_ptr<IViewItem>& view) override;

private:
    void AddButtons(QVBoxLayout& layout, text::Number title, const QStringList& commands);

    TGridGroup* m_grid = nullptr;
};
