/*
 * Loads the cut file as a view item of its own, renders it and the source into small pictures of
 * equal size, and lets the user pick one in a modal dialog. The picture and the button below it
 * share one handler, which notes the choice and closes the dialog. The view item of the cut is
 * closed after the dialog, whatever was chosen.
 */
#include "viewer/cutter/ImageSelectionDialog.h"

#include "data/container/SeriesConnection.h"
#include "foundation/texts/Texts.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataContainer.h"
#include "platform/Exception.h"
#include "viewer/ViewerTexts.h"

#include <QDialog>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>
#include <QToolButton>

namespace {

constexpr int kSide = 240; // of the pictures

QImage PictureOf(IViewItem& view)
{
    const auto buffer = RequireService<IBufferAllocator>("IBufferAllocator")->AllocBitmapBuffer(kSide, kSide);
    if (!buffer || view.FilterInto(*buffer, false) != RenderResult::Done)
        return {};
    // A deep copy, since the pixels belong to the buffer, which is released at the return.
    return buffer->GetImage().copy();
}

}

ChosenImage ChooseImage(const std::shared_ptr<IViewItem>& source, const QString& cutFileName)
{
    const auto item =
        RequireService<IDataContainer2>("IDataContainer2")->GetDataLoader().CreateDataItem(cutFileName);
    const auto cut = item ? CreateViewItem(item) : nullptr;
    if (!cut)
        throw Exception(Text(text::CutOutNotOpened));

    QWidget* const tile = source->GetViewPort() ? source->GetViewPort()->GetWidget() : nullptr;
    QDialog dialog(tile ? tile->window() : nullptr);
    dialog.setWindowTitle(Text(text::ChooseAnImage));
    auto* layout = new QGridLayout(&dialog);
    auto* question = new QLabel(Text(text::ChooseImageToKeep), &dialog);
    question->setWordWrap(true);
    layout->addWidget(question, 0, 0, 1, 2);

    // Stays None unless a handler runs, so closing the window needs no code of its own.
    ChosenImage chosen = ChosenImage::None;
    int column = 0;
    for (const auto& [view, choice] :
        {std::pair(source, ChosenImage::Source), std::pair(cut, ChosenImage::Cut)}) {
        const auto choose = [&dialog, &chosen, choice = choice] {
            chosen = choice;
            dialog.accept();
        };
        auto* picture = new QToolButton(&dialog);
        picture->setIcon(QPixmap::fromImage(PictureOf(*view)));
        picture->setIconSize({kSide, kSide});
        auto* keep = new QPushButton(Text(text::KeepThisImage), &dialog);
        // Else Enter would press one of these buttons, and an image would be chosen by a stray
        // key.
        keep->setAutoDefault(false);
        QObject::connect(picture, &QToolButton::clicked, &dialog, choose);
        QObject::connect(keep, &QPushButton::clicked, &dialog, choose);
        layout->addWidget(picture, 1, column);
        layout->addWidget(keep, 2, column++);
    }
    dialog.exec();
    cut->InitDestroy();
    return chosen;
}
