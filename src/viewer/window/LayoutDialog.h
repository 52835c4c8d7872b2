#pragma once

#include "foundation/texts/TextNumbers.h"

#include <QDialog>

class IViewerWindow;
class QSpinBox;

// Parts a viewer window and its active series area, in usual ways or by free numbers. Numbers that the user
// changed are those of the default hanging protocol from then on.
class TLayoutDialog : public QDialog
{
    Q_OBJECT
public:
    explicit TLayoutDialog(IViewerWindow& window);

protected:
    void done(int result) override;

private:
    struct Grid
    {
        QSpinBox* columns;
        QSpinBox* rows;
    };
    Grid AddGroup(text::Number title, const char* commands, int largest, void (TLayoutDialog::*apply)());
    void ApplySeries();
    void ApplyTiles();
    void StoreChanges() const;

    IViewerWindow& m_window;
    Grid m_series;
    Grid m_tiles;
};
