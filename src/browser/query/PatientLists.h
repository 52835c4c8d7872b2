#pragma once

#include "interfaces/PatientLists.h"

#include <map>

#include <QPointer>

class QWidget;
class TQueryDlgForm;

// A list is made when it is first shown, and goes with its window.
class TPatientLists : public IPatientLists
{
public:
    QString GetServiceName() const override { return QStringLiteral("IPatientLists"); }

    void Toggle(IViewerWindow& window) override;
    void GiveWay(IViewerWindow& window) override;
    void ShowAndSearch(IViewerWindow& window) override;
    void ShowDisc(IViewerWindow& window) override;
    bool MayEnd() override;

private:
    TQueryDlgForm& ListOf(IViewerWindow& window);

    std::map<const QWidget*, QPointer<TQueryDlgForm>> m_lists;
};
