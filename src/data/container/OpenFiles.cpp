/*
 * Turns a list of paths into one request and hands its files to the data loader. Paths that aren't
 * files are logged and left out, and the others are still opened.
 */
#include "data/container/OpenFiles.h"

#include "data/DataTexts.h"
#include "data/codecs/TiffReader.h"
#include "data/container/LoadActions.h"
#include "data/container/StudyLoader.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/Texts.h"
#include "interfaces/DataContainer.h"
#include "interfaces/Viewer.h"

#include <QDir>
#include <QFileInfo>

QString HowToOpen(const QString& file)
{
    const QFileInfo info(file);
    const auto is = [&](const QString& part, const char* name) {
        return part.compare(QLatin1String(name), Qt::CaseInsensitive) == 0;
    };
    // The folder is asked for first, so a folder named "scans.zip" gets the text for folders.
    // Ordinary files end with no text, which gives an empty string.
    const text::Number advice = info.isDir() ? text::FolderNotOpened
        : is(info.suffix(), "zip")           ? text::PackedFolderNotOpened
        : is(info.fileName(), "DICOMDIR")    ? text::DicomDirNotOpened
                                             : text::None;
    return advice == text::None ? QString() : Text(advice).arg(QDir(file).dirName());
}

void OpenFiles(const QStringList& files, const IViewerWindow* window,
    const std::function<void(const IDataItem& first)>& prepare)
{
    QStringList present;
    for (const QString& file : files) {
        const QFileInfo info(file);
        if (info.isFile()) {
            present << file;
            if (CountTiffPages(file) > 1)
                LogWarning(QStringLiteral("Fileimport"), Text(text::OnlyFirstPageShown).arg(file));
        } else {
            LogWarning(QStringLiteral("Fileimport"),
                info.isDir() ? HowToOpen(file) : QStringLiteral("There is no file \"%1\".").arg(file));
        }
    }
    // Leaves before former requests are touched: when nothing can be opened, they go on as they
    // were.
    if (present.isEmpty())
        return;
    // Only files that were found are counted. A path that is given twice counts as two and also
    // gives two items below.
    const auto action = TLoadAction::CreateForFiles(present);
    action->SetShowWhenLoaded(true);
    action->SetOnFirstImage(prepare);
    if (window)
        action->SetWindowTag(window->GetWindowTag());
    // Done while the new request isn't in the list yet, so it can't be taken for a former one. All
    // its settings are made before Add, after which other threads can find it.
    LeaveFormerRequests(action->GetWindowTag());
    GetLoadActions().Add(action);
    std::vector<LoadItem> items;
    for (const QString& file : present)
        items.push_back({.fileName = file, .action = action, .options = DataItemOption::OpenedFile});
    RequireService<IDataContainer2>("IDataContainer2")->GetDataLoader().LoadFirst(items);
}
