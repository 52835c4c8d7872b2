// How series stand on the screen, for when their images are loaded anew.
#pragma once

#include "interfaces/Viewer.h"

#include <QPointer>
#include <QStringList>
#include <QWidget>

class TLoadAction;

class TShownSeries
{
public:
    // Notes the series that all windows show now.
    TShownSeries();

    // The series that a window shows, as their files name them, in the order of its areas.
    QStringList GetSeries(const QWidget* window) const;
    // Turns the stacks of the window to the images that were shown, as soon as these come with the request.
    // The image with which the user worked becomes the active one again.
    void Return(QWidget* window, const std::shared_ptr<TLoadAction>& wish) const;

private:
    struct Area
    {
        QPointer<QWidget> window;
        QString series;
        QString image; // UID of the first image that is shown
        bool isActive;
    };

    std::vector<Area> m_areas;
};
