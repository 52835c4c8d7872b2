// Images that are on display while their stored files are corrected.
#pragma once

#include "database/connection/SqlFilter.h"

#include <QStringList>

#include <memory>
#include <vector>

class IViewerWindow;
class QWidget;
class TInstance;

class TOpenImages
{
public:
    // Of those that the filter finds in the database, and images of their studies that aren't stored yet.
    explicit TOpenImages(const TSqlFilter& stored);

    // False when the user would rather keep what isn't stored yet.
    bool MayGo(QWidget* parent) const;
    // They leave the viewer, which keeps what the user did to them: afterwards their files hold images of
    // another patient.
    void Close();
    // Those that were closed are loaded anew from the database, in the order in which they were loaded.
    void Reopen(IViewerWindow& window) const;

private:
    TSqlFilter m_stored;
    std::vector<std::shared_ptr<TInstance>> m_images;
    QStringList m_closed; // their UIDs
};
