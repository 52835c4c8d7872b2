// The tool window "DICOM header".
#pragma once

#include "frame/panels/ExtForm.h"
#include "viewer/inspector/HeaderModel.h"

#include <QTreeView>

class QLabel;
class QToolButton;

// A table that keeps its place when another image is shown: the same element is selected, as far as the image
// has it, in the same line of the window. Values can be selected and copied, not changed.
class THeaderInspector : public QTreeView
{
public:
    explicit THeaderInspector(QWidget* parent);

    // Null empties the table; the place is found again with the next image.
    void SetItem(const std::shared_ptr<IDataItem>& item);

protected:
    void keyPressEvent(QKeyEvent* event) override; // Enter folds and unfolds

private:
    bool SwitchFold(const QModelIndex& cell); // false where there is nothing to fold
    void ScrollTo(const QModelIndex& top);

    THeaderModel* m_model;
    THeaderModel::Path m_selected; // when the table was last filled
    THeaderModel::Path m_top;
};

// The header of the active image, with the place and size of its file. Empty while a series plays.
class THeaderInspectorForm : public TExtForm
{
public:
    explicit THeaderInspectorForm(QWidget* parent);

    QSize sizeHint() const override { return {820, 520}; }

protected:
    void ShowView(const std::shared_ptr<IViewItem>& view) override;

private:
    void ShowFile(const QString& fileName);
    void OpenFolder();

    QString m_fileName;
    QLabel* m_location;
    QLabel* m_size;
    QToolButton* m_openFolder;
    THeaderInspector* m_inspector;
};
