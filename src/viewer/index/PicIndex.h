// The thumbnails of all loaded series of a patient.
#pragma once

#include "foundation/services/Throttle.h"
#include "frame/config/ConfigBase.h"
#include "interfaces/DataContainer.h"
#include "interfaces/GUIManager.h"
#include "viewer/index/SeriesPanel.h"
#include "viewer/studies/Thumbnails.h"

#include <QAbstractScrollArea>

// Paints what is visible, and has thumbnails drawn for that alone. Pictures can be dragged to the images.
class TPicIndex : public QAbstractScrollArea,
                  private IDataContainerEvents,
                  private IGUIListener,
                  private IThumbnailListener,
                  private IConfigChangeNotification
{
    Q_OBJECT
public:
    explicit TPicIndex(QWidget* parent);
    ~TPicIndex() override;

    int GetPatientKey() const { return m_patientKey; } // -1: none
    void SetPatient(int key);

    SeriesLook GetLook(const TSeries& series) const;
    void SetLook(const TSeries& series, SeriesLook look);

    // What lies at a point of the viewport; null when nothing does.
    std::shared_ptr<TSeries> SeriesAt(QPoint point) const;
    std::shared_ptr<TInstance> ImageAt(QPoint point) const;

Q_SIGNALS:
    void ImageClicked(const std::shared_ptr<TInstance>& image);
    void ImageDoubleClicked(const std::shared_ptr<TInstance>& image);
    void PlaceClicked(const std::shared_ptr<TSeries>& series, int area);
    void PatientChanged(); // the panel shows another patient
    void ContentChanged(); // images came or went; bursts of changes end in a few signals

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    bool viewportEvent(QEvent* event) override;

private:
    struct Row
    {
        SeriesPanel panel;
        int top;
    };
    // A point and the series panel in which it lies; null outside of all.
    struct Spot
    {
        const SeriesPanel* panel = nullptr;
        QPoint point;

        int Place() const { return panel ? panel->PlaceAt(point) : -1; }
    };

    void InstanceAdded(const std::shared_ptr<TInstance>&, int) override { m_arrange.Request(); }
    void InstanceRemoved(const std::shared_ptr<TInstance>&, int) override { m_arrange.Request(); }
    void InstancesChanged(TSeries&) override { m_arrange.Request(); }
    void InstancesCleared(TSeries&) override { m_arrange.Request(); }
    void SeriesRemoved(const std::shared_ptr<TSeries>&, int) override { m_arrange.Request(); }
    void SeriesListCleared(TStudy&) override { m_arrange.Request(); }
    void StudyRemoved(const std::shared_ptr<TStudy>&, int) override { m_arrange.Request(); }
    void StudiesCleared(TPatient&) override { m_arrange.Request(); }
    void PatientAdded(const std::shared_ptr<TPatient>&, int) override { m_arrange.Request(); }
    void PatientRemoved(const std::shared_ptr<TPatient>&, int) override { m_arrange.Request(); }
    void PatientsCleared(TPatientsList&) override { m_arrange.Request(); }

    void ActiveViewPortChanged(IViewPort*, IViewPort* viewPort) override;
    void ViewsChanged(ISeriesArea&) override { m_arrange.Request(); } // the window may be divided anew
    void ThumbnailChanged(const IDataItem&) override { viewport()->update(); }
    void ConfigurationChanged(TConfigBase&, const QString&) override { m_arrange.Request(); }

    void Follow(const IViewItem& active);
    void Arrange();
    IndexStyle MakeStyle() const;
    Spot SpotAt(QPoint point) const;
    void UpdateThumbnails();
    void ShowHint(const QHelpEvent& event);
    void StartDrag(const TInstance& image);

    int m_patientKey = -1;
    IndexStyle m_style;
    std::vector<Row> m_rows;
    std::map<int, SeriesLook> m_looks;               // how the user has series shown, by their keys
    std::vector<std::shared_ptr<TInstance>> m_drawn; // images that have a thumbnail, or will get one
    std::optional<QPoint> m_pressed;                 // where a click or drag began
    Spot m_hovered;
    TThrottle m_arrange;
    std::vector<Subscription> m_subscriptions;
};
