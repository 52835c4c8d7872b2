// Images that are on display while their stored files are corrected.
#pragma once

#include "database/connection/SqlFilter.h"
#include "interfaces/DataBase.h"

#include <QSet>

#include <memory>
#include <vector>

class IViewerWindow;
class QWidget;
class TInstance;

class TOpenImages
{
public:
    // Of the patient or, when the keys name one, the study.
    explicit TOpenImages(const TImageKeys& keys);

    // False when the user would rather keep what isn't stored yet.
    bool MayGo(QWidget* parent) const;
    // They leave the viewer, which keeps what the user did to them: afterwards their files hold images of
    // another patient.
    void Close();
    // Those that were closed are loaded anew from the database.
    void Reopen(IViewerWindow& window, const TSqlFilter& stored) const;

private:
    std::vector<std::shared_ptr<TInstance>> m_images;
    QSet<QString> m_closed; // their UIDs
};
