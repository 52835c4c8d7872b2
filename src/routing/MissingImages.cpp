/*
 * Turns images without files into a message for the user, and adds the absent folders if there are
 * any; without images the text is empty.
 */
#include "routing/MissingImages.h"

#include "database/store/PictureFolder.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "routing/RoutingTexts.h"

QString TellMissing(const std::vector<FoundImage>& images, const QString& pictures)
{
    if (images.empty())
        return {};
    QStringList names;
    for (const FoundImage& image : images)
        names << Text(text::RefusedImage).arg(image.record.seriesNumber).arg(image.instanceNumber);
    // Line feeds in the joined names become "; ", so that the list reads on within its sentence.
    const QString text = Text(text::MissingImages).arg(JoinFirst(names).replace(u'\n', QStringLiteral("; ")));
    const QStringList folders = FindAbsentFolders(pictures);
    return folders.isEmpty()
        ? text
        : text + u' ' + Text(text::FoldersNotThere).arg(folders.join(QStringLiteral(", ")));
}
