// The filter macros as buttons, a page for each category.
#pragma once

#include "filters/macros/FilterMakro.h"
#include "frame/config/ConfigBase.h"

#include <QTabWidget>

class QToolButton;

// A click puts a macro onto the active image, or takes it off again; with "ApplyFiltermakrosToSeries" it
// works on all images of the series.
class TMakroPages : public QTabWidget, private IConfigChangeNotification
{
    Q_OBJECT
public:
    explicit TMakroPages(QWidget* parent);

    // The macro that the active view has, or null.
    void ShowMakro(const FilterMakroPtr& makro);

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    struct Button
    {
        QToolButton* widget;
        QString sectionName;
    };

    void AddButton(const FilterMakro& makro);
    QWidget* PageOf(const QString& category);
    void PlaceButtons(int columns);
    void ConfigurationChanged(TConfigBase&, const QString&) override { UpdateButtons(); }
    void UpdateButtons();
    void ShowMenu(const QString& sectionName, QPoint position);

    std::vector<Button> m_buttons;
    int m_columns = 0;
    QString m_shown; // section of the macro that the active view has
    Subscription m_standardChanged;
};

// Changes the strengths of a macro: in the list, and in all images that have it.
void TuneActiveMakro(const FilterMakroPtr& makro);

// The macro with which an image that is acquired now begins: the standard one, when the user wants that, else
// the one that he has chosen last. Null: none.
FilterMakroPtr FindMakroForScans();
