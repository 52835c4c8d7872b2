#pragma once

#include "export/ExportRun.h"
#include "export/pictures/ExportViews.h"

#include <QDialog>
#include <QTimer>

template <class T> class ConfigValue;
class QButtonGroup;
class QCheckBox;
class QComboBox;
class QLabel;
class QLineEdit;
class QSlider;

// Saves what the viewer shows as pictures, a film or DICOM files. It works on copies: the viewer may show
// other images by the time they are written.
class TExportImagesForm : public QDialog
{
    Q_OBJECT
public:
    // Raises when there is nothing to export.
    TExportImagesForm(const std::shared_ptr<IViewItem>& active, QWidget* parent);

    void done(int result) override;

private:
    enum Scope
    {
        Active,
        Series,
        Selected,
        ScopeCount
    };

    QLayout* MakeSide();
    QWidget* MakeScopes();
    QWidget* MakeOptions();
    QWidget* MakeSize();
    QLayout* MakeFileName();
    QLayout* MakeButtons();

    const ExportedViews& GetViews() const; // the chosen ones
    const IViewItem& GetActive() const { return *m_views[Active].front(); }
    QString GetExtension() const;
    double GetScale() const;

    void ScopeChanged();
    void TypeChanged();
    void ShowSize();
    void ShowPreview();
    void ShowSettings();
    void Browse();
    void Export();
    bool SaveAsFiles(const ExportedViews& views, const QString& fileName);
    bool SaveAsFilm(const ExportedViews& views, const QString& fileName);

    ExportedViews m_views[ScopeCount]; // copies
    bool m_isPartial[ScopeCount]{};    // others were still being loaded
    QString m_extension;               // that the file name has
    QTimer m_previewDelay;
    TExportRun m_run;

    QLabel* m_preview;
    QButtonGroup* m_scope;
    QLabel* m_count;
    QComboBox* m_type;
    std::vector<std::pair<QCheckBox*, const ConfigValue<bool>*>> m_options;
    QWidget* m_sizeFields;
    QSlider* m_scale;
    QLabel* m_size;
    QLineEdit* m_fileName;
};
