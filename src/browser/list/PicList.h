// The strip of thumbnails beside a study browser: one for each series of the focused patient or study.
#pragma once

#include "browser/list/DataSelector.h"

#include <QListView>
#include <QStandardItemModel>

// Each click selects or deselects a series; a double click or Enter retrieves it.
class TPicList : public QListView
{
    Q_OBJECT
public:
    // Follows the browser, which must outlive it.
    explicit TPicList(TDataSelector& browser, QWidget* parent = nullptr);
    ~TPicList() override;

    void MoveSelectedSeries(MoveTarget target = MoveTarget::Viewer, const TImageCallback& onImage = {});
    void DeleteSelectedSeries();
    int GetSelectedCount() const;
    std::vector<TStudyRows::Choice> GetSelected() const;

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    void FitToFont();
    void ShowSeries();
    void LoadPictures();

    TDataSelector& m_browser;
    std::shared_ptr<const TJPEGList> m_pictures;
    const TQuerySet* m_top = nullptr; // the row of the pictures, which may have gone
    QStandardItemModel m_items;
    std::stop_source m_loading = std::stop_source(std::nostopstate);
    TSourceThreads m_threads;
};
