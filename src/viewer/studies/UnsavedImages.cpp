#include "viewer/studies/UnsavedImages.h"

#include "data/container/DataContainer.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "viewer/studies/UnsavedDataDialog.h"

#include <QFileInfo>

namespace {

void TellFailures(const std::vector<TUnsavedDataDialog::Failure>& failures)
{
    constexpr std::size_t kMostLines = 10;
    QStringList lines{Translated(QStringLiteral("#50851")), QString()};
    for (const auto& [image, reason] : failures) {
        const IDataItem& item = *image->GetDataItem();
        const QString line = QStringLiteral("%1, %2: %3")
                                 .arg(NormalizeDicomPersonName(item.GetPatientName()),
                                     QFileInfo(item.GetFileName()).fileName(), reason);
        LogError(QStringLiteral("Application"), QStringLiteral("Image was not imported: ") + line);
        if (lines.size() < static_cast<qsizetype>(kMostLines))
            lines << line;
        else if (lines.back() != QLatin1String("..."))
            lines << QStringLiteral("...");
    }
    ShowMessage(lines.join('\n'), MessageKind::Error);
}

}

bool MayGo(const std::vector<std::shared_ptr<TInstance>>& going, QWidget* parent)
{
    TUnsavedDataDialog::Images unsaved;
    std::ranges::copy_if(going, std::back_inserter(unsaved),
        [](const auto& instance) { return IsUnsaved(*instance->GetDataItem()); });
    if (unsaved.empty())
        return true;
    TUnsavedDataDialog dialog(unsaved, parent);
    if (dialog.exec() != QDialog::Accepted)
        return false;

    for (const auto& image : dialog.GetStored())
        image->GetDataItem()->SetLoaded(true);
    if (!dialog.GetFailures().empty()) {
        TellFailures(dialog.GetFailures());
        return false;
    }
    for (const auto& image : unsaved)
        GetDataContainer2().RemoveDataItem(image->GetDataItem());
    return true;
}
