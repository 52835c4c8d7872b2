/*
 * Restores the geometry of a window from an ini file when the object is made, and stores it when
 * the window is hidden. Both go through LogFailure, which turns exceptions into warnings.
 */
#include "frame/gui/FormPlacement.h"

#include "foundation/ini/IniFile.h"
#include "foundation/services/Log.h"
#include "platform/DataFolder.h"

#include <QEvent>
#include <QWidget>

namespace {

const QString kGeometry = QStringLiteral("Geometry");

// A window that comes at its usual place instead is no fault of which the user has to hear.
template <class Step> void LogFailure(Step step)
{
    // Nothing derived from std::exception may leave here, as Qt doesn't support exceptions that
    // pass through its event handling.
    try {
        step();
    } catch (const std::exception& error) {
        LogWarning(QStringLiteral("Application"), QString::fromUtf8(error.what()));
    }
}

}

TFormPlacement::TFormPlacement(QWidget& window, const QString& section)
    : QObject(&window)
    , m_window(window)
    , m_section(section)
{
    window.installEventFilter(this);
    LogFailure([this] {
        const auto place = TIniFile::Load(DataPath(kFormPlacementIni)).Value(m_section, kGeometry);
        // Without an entry this hands over an empty array, which restoreGeometry rejects, and the
        // window keeps its usual place.
        m_window.restoreGeometry(QByteArray::fromBase64(place.value_or(QString()).toLatin1()));
    });
}

bool TFormPlacement::eventFilter(QObject* watched, QEvent* event)
{
    // Spontaneous events come from the window system, as when the window is minimised; only a hide
    // by the program itself stores the place.
    if (event->type() == QEvent::Hide && !event->spontaneous())
        LogFailure([this] {
            const QString place = QString::fromLatin1(m_window.saveGeometry().toBase64());
            UpdateIniFile(DataPath(kFormPlacementIni),
                [&](TIniFile& file) { file.SetValue(m_section, kGeometry, place); });
        });
    return QObject::eventFilter(watched, event);
}
