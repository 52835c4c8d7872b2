// The curve or table by which the window's values become bright.
#pragma once

#include "interfaces/ToneCurve.h"

#include <QGroupBox>

class IViewItem;
class QButtonGroup;
class QComboBox;
class QLabel;
class QSlider;
class QToolButton;

// Part of several panels. Changes the active view; its panel shows that by ShowView.
class TLookUpGroup : public QGroupBox
{
    Q_OBJECT
public:
    explicit TLookUpGroup(QWidget* parent);

    void ShowView(const std::shared_ptr<IViewItem>& view);
    // Whether a table of the image takes the place of window and curve.
    bool UsesTable() const;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void AddCurves(class QGridLayout& grid);
    void AddDynamic(QGridLayout& grid);
    void ShowTables(const std::shared_ptr<IViewItem>& view, int chosen);
    void OpenEditor();

    QButtonGroup* m_curves; // ids are the numbers of the curves
    QToolButton* m_editor;
    QSlider* m_dynamic;
    QLabel* m_dynamicValue;
    QToolButton* m_dynamicReset;
    QComboBox* m_tables; // look-up tables that the image brings
    QStringList m_tableNames;
};
