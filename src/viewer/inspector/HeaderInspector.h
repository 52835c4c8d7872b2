// The tool window "DICOM header".
#pragma once

#include "frame/panels/ExtForm.h"

#include <QTreeView>

class QLabel;
class QToolButton;
class IDataItem;
class THeaderModel;

// A table that keeps its place when another image is shown: the same element is selected, as far as the image
// has it, in the same line of the window. Values can be selected and copied, not changed.
class THeaderInspector : public QTreeView
{
public:
    explicit THeaderInspector(QWidget* parent);

    void SetItem(const std::shared_ptr<IDataItem>& item);

protected:
    void keyPressEvent(QKeyEvent* event) override; // Enter folds and unfolds

private:
    void ScrollTo(const QModelIndex& top);

    THeaderModel* m_model;
};

// The header of the active image, with the place and size of its file.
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
