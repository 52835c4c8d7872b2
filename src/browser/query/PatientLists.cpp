/*
 * Keeps one patient list for each viewer window, made by ListOf when it is first needed and
 * deleted with its window. The other methods show, hide or search that list, and MayEnd asks the
 * running retrieves and the burning of discs.
 */
#include "browser/query/PatientLists.h"

#include "browser/discs/PatientCDBurnThread.h"
#include "browser/query/QueryDlgForm.h"
#include "browser/retrieves/Retrieves.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "interfaces/Viewer.h"

TQueryDlgForm& TPatientLists::ListOf(IViewerWindow& window)
{
    QWidget* const widget = window.GetWidget();
    // The entry is made if it is missing, and its pointer turns null if the list is deleted
    // elsewhere; both cases lead to a new list.
    QPointer<TQueryDlgForm>& list = m_lists[widget];
    if (!list) {
        // A child stays above its window.
        list = new TQueryDlgForm(window, GUIConfig().QueryDialogStayOnTop ? widget : nullptr);
        QObject::connect(widget, &QObject::destroyed, list, [this, widget] {
            // The pointer is copied because erasing destroys the entry. A list without a parent
            // would otherwise outlive its window.
            const QPointer<TQueryDlgForm> last = m_lists[widget];
            m_lists.erase(widget);
            delete last;
        });
    }
    return *list;
}

void TPatientLists::Toggle(IViewerWindow& window)
{
    TQueryDlgForm& list = ListOf(window);
    // A list without a parent may lie behind the viewer.
    const bool isInSight = list.parent() && list.isVisible() && !list.isMinimized();
    if (isInSight)
        list.hide();
    else
        list.BringToFront();
}

void TPatientLists::GiveWay(IViewerWindow& window)
{
    const QWidget* widget = window.GetWidget();
    // Looks without ListOf, so that no list is made just to be hidden. One that doesn't overlap
    // the window stays open.
    const auto list = m_lists.find(widget);
    if (list != m_lists.end() && list->second
        && list->second->frameGeometry().intersects(widget->frameGeometry()))
        list->second->hide();
}

void TPatientLists::ShowAndSearch(IViewerWindow& window)
{
    ListOf(window).ShowAndSearch();
}

void TPatientLists::ShowDisc(IViewerWindow& window)
{
    ListOf(window).ShowDisc();
}

bool TPatientLists::MayEnd()
{
    return TRetrieves::Instance().MayStopAll() && TPatientCDBurnThread::Instance().MayEnd();
}
