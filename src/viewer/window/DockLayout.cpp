/*
 * Keeps the layout in two ini files: one with the commands on the bars, shared by the windows, and
 * one with a section per window for dock state, column widths and text scale. Loading goes through
 * LoadLayout, which turns missing, unreadable and foreign files into an empty result. For bars,
 * the member saved holds what was last read from or written to the file; comparing it with the bar
 * and the file tells whether the user or another writer made a change. Saving changes the existing
 * file, so entries of other windows and bars survive.
 */
#include "viewer/window/DockLayout.h"

#include "foundation/ini/IniFile.h"
#include "foundation/services/Log.h"
#include "frame/gui/WindowSize.h"
#include "frame/panels/PanelCommand.h"
#include "platform/DataFolder.h"
#include "platform/Exception.h"
#include "viewer/window/CommandBar.h"
#include "viewer/window/ViewerWindow.h"

#include <QDockWidget>
#include <QFile>
#include <QRegularExpression>

namespace {

const QString kState = QStringLiteral("State");
const QString kWidths = QStringLiteral("Widths");       // "PicIndex:160 WindowLevel:240"
const QString kTextScale = QStringLiteral("TextScale"); // the size of texts that the widths were kept for
const QString kBars = QStringLiteral("Bars");
const QString kEnd = QStringLiteral("End"); // the last key: a file without it was cut off

QString LayoutFile(QLatin1String name)
{
    return DataPath(kConfigFolder + QLatin1String("/Administrator") + name);
}

QString BarFile()
{
    return LayoutFile(QLatin1String("BarLayout.ini"));
}

QString DockFile()
{
    return LayoutFile(QLatin1String("DockLayout.ini"));
}

void LogLayout(const QString& text)
{
    LogMessage(QStringLiteral("Application"), QStringLiteral("Layout"), text, LogLevel::Warning);
}

// An ItemName key in some section marks a file in a format that isn't read here.
bool IsForeign(const TIniFile& file)
{
    return std::ranges::any_of(file.Sections(),
        [&](const QString& section) { return file.Value(section, QStringLiteral("ItemName")).has_value(); });
}

// Null when there is none, or none that this program has written.
std::optional<TIniFile> LoadLayout(const QString& path, const QString& kind)
{
    if (!QFile::exists(path))
        return {};
    try {
        TIniFile file = TIniFile::Load(path);
        if (!IsForeign(file))
            return file;
        LogLayout(QStringLiteral("Version of %1 Configuration File not compatible with current Version.")
                      .arg(kind));
    } catch (const Exception& error) {
        LogLayout(error.Message());
    }
    return {};
}

// Null means that the file doesn't know the bar. A bar that was saved empty gives an empty list
// instead, and so stays empty.
std::optional<QStringList> CommandsOf(const TIniFile& file, const TCommandBar& bar)
{
    const auto commands = file.Value(kBars, bar.objectName());
    return commands ? std::optional(commands->split(' ', Qt::SkipEmptyParts)) : std::nullopt;
}

void TakeOver(const TIniFile& file, const std::vector<TCommandBar*>& bars)
{
    for (TCommandBar* bar : bars) {
        const QStringList commands = CommandsOf(file, *bar).value_or(bar->saved);
        // The bar is replaced when the file differs from what was last seen there. With saved "A
        // B", a bar "A B C" and a file "A B", the user's C stays; if the file says "A", the bar
        // becomes "A". The exchange updates saved in both cases.
        if (std::exchange(bar->saved, commands) != commands && commands != bar->GetCommands())
            bar->SetCommands(commands);
    }
}

void LogFailure()
{
    LogLayout(QStringLiteral("Failed to load Toolbar Configuration."));
}

QString WidthsOf(const TViewerWindow& window)
{
    QStringList widths;
    // Floating docks and those that aren't in front are left out, so their widths aren't kept.
    for (const QDockWidget* dock : window.findChildren<QDockWidget*>())
        if (!dock->isFloating() && IsInFront(*dock))
            widths << QStringLiteral("%1:%2").arg(dock->objectName()).arg(dock->width());
    return widths.join(' ');
}

// Qt restores the places, but shares out the room between columns anew.
void RestoreWidths(TViewerWindow& window, const QString& text)
{
    QList<QDockWidget*> docks;
    QList<int> widths;
    // The optional space at the end of an entry is consumed with it, or it would become part of
    // the next name.
    static const QRegularExpression entries(QStringLiteral("([^:]+):(\\d+) ?")); // names may have spaces
    for (const QRegularExpressionMatch& entry : entries.globalMatch(text)) {
        const int width = entry.captured(2).toInt();
        auto* dock = window.findChild<QDockWidget*>(entry.captured(1));
        // Entries for docks that no longer exist are skipped. So is a number too large for an int,
        // which toInt turns into 0. Both lists grow together, as resizeDocks pairs them by index.
        if (dock && width > 0) {
            docks << dock;
            widths << width;
        }
    }
    window.resizeDocks(docks, widths, Qt::Horizontal);
}

// Two decimals as text, so that the value compares equal to the one read back from the file.
QString TextScaleOf(const TViewerWindow& window)
{
    return QString::number(GetTextScale(window), 'f', 2);
}

// The tag is padded to two digits: 3 gives Window03.
QString SectionOf(const TViewerWindow& window)
{
    return QStringLiteral("Window%1").arg(window.GetWindowTag(), 2, 10, QLatin1Char('0'));
}

}

void LoadBarLayout(const std::vector<TCommandBar*>& bars)
{
    const auto file = LoadLayout(BarFile(), QStringLiteral("Toolbar"));
    if (!file)
        return;
    if (!file->Value(kBars, kEnd))
        return LogFailure();
    TakeOver(*file, bars);
}

void SaveBarLayout(const std::vector<TCommandBar*>& bars)
{
    const TIniFile written = UpdateIniFile(BarFile(), [&](TIniFile& file) {
        // A foreign or cut-off file is replaced by an empty one. CommandsOf then finds no bar in
        // it, so the loop below writes every bar.
        if (IsForeign(file) || !file.Value(kBars, kEnd))
            file = {};
        // Removed and set again after the bars, so that the end mark stays behind keys added here.
        file.RemoveKey(kBars, kEnd);
        // A bar that wasn't changed here is not written, which keeps a newer value that another
        // writer has put into the file.
        for (const TCommandBar* bar : bars)
            if (bar->saved != bar->GetCommands() || !CommandsOf(file, *bar))
                file.SetValue(kBars, bar->objectName(), bar->GetCommands().join(' '));
        file.SetValue(kBars, kEnd, QStringLiteral("1"));
    });
    // Brings in what others had saved meanwhile, and sets saved to the written state.
    TakeOver(written, bars);
}

bool LoadDockLayout(TViewerWindow& window)
{
    const auto file = LoadLayout(DockFile(), QStringLiteral("Docking"));
    if (!file)
        return false;
    const auto state = file->Value(SectionOf(window), kState);
    const QStringList sections = file->Sections();
    // A window without a state beside others that have one is simply new, and isn't reported. A
    // file without any state at all goes on to restoreState with empty data, which fails and is
    // logged.
    const bool isNewWindow = !state && std::ranges::any_of(sections, [&](const QString& section) {
        return file->Value(section, kState).has_value(); // of another window
    });
    if (!isNewWindow && !window.restoreState(QByteArray::fromBase64(state.value_or(QString()).toLatin1())))
        LogFailure();
    // A missing scale is unequal too, so a new window also returns false here.
    if (file->Value(SectionOf(window), kTextScale) != TextScaleOf(window))
        return false;
    // Has to follow restoreState, which lays out the docks again.
    RestoreWidths(window, file->Value(SectionOf(window), kWidths).value_or(QString()));
    return true;
}

void SaveDockLayout(const TViewerWindow& window)
{
    const QString state = QString::fromLatin1(window.saveState().toBase64());
    UpdateIniFile(DockFile(), [&](TIniFile& file) {
        file.SetValue(SectionOf(window), kState, state);
        file.SetValue(SectionOf(window), kWidths, WidthsOf(window));
        file.SetValue(SectionOf(window), kTextScale, TextScaleOf(window));
    });
}
