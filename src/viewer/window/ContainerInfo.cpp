/*
 * Shows a snapshot of the loaded data as a tree: patients at the top, their studies below, and
 * under those the series with their image counts. The constructor does the whole job: it walks the
 * data container once, and each level passes its new row down as the parent of the next. Nothing
 * is connected to the container, so data loaded later doesn't appear in an open dialog.
 */
#include "viewer/window/ContainerInfo.h"

#include "data/container/PatientTree.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/dicom/Tag.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "viewer/ViewerTexts.h"

#include <QDialogButtonBox>
#include <QHeaderView>
#include <QPushButton>
#include <QTreeWidget>
#include <QVBoxLayout>

namespace {

// Reads the description from the first instance. A series without instances, dataset or
// description gives its UID instead, so that its row can still be told from others.
QString DescriptionOf(const TSeries& series)
{
    const auto instances = series.GetReadAccess();
    const TDataset* data = instances.IsEmpty() ? nullptr : DatasetOf(instances[0]->GetDataItem().get());
    const QString text = data ? data->GetString(tag::SeriesDescription) : QString();
    return text.isEmpty() ? series.GetIdentifiers().GetSeriesInstanceUID() : text;
}

void AddSeries(QTreeWidgetItem& study, const TSeries& series)
{
    // Naming the parent in the constructor hangs the row into the tree, which then owns it.
    new QTreeWidgetItem(&study, {DescriptionOf(series), QString::number(series.GetCount())});
}

void AddPatient(QTreeWidget& tree, const TPatient& patient)
{
    const TDicomIdfrs identifiers = patient.GetIdentifiers();
    auto* item = new QTreeWidgetItem(&tree,
        {PersonNameToDisplayText(identifiers.GetPatientName()) + QLatin1String("  ")
            + identifiers.GetPatientID()});
    for (const auto& study : patient.GetReadAccess()) {
        const QDateTime date = study->GetDateTime();
        // A study without a valid date is shown by its UID.
        auto* child = new QTreeWidgetItem(item,
            {date.isValid() ? DateToDisplayText(date.date())
                            : study->GetIdentifiers().GetStudyInstanceUID()});
        for (const auto& series : study->GetReadAccess())
            AddSeries(*child, *series);
    }
}

}

TContainerInfo::TContainerInfo(QWidget* parent)
    : QDialog(parent)
{
    setWindowTitle(Text(text::WhatIsLoaded));
    auto* tree = new QTreeWidget(this);
    tree->setHeaderLabels({Text(text::Series), Text(text::Images)});
    tree->header()->setStretchLastSection(false);
    tree->header()->setSectionResizeMode(0, QHeaderView::Stretch);
    // Without a container service the tree stays empty and the dialog still opens.
    if (const auto container = FindService<IDataContainer2>())
        for (const auto& patient : container->GetPatientsList().GetReadAccess())
            AddPatient(*tree, *patient);
    // Expands the rows that exist by now, so it has to follow the filling.
    tree->expandAll();

    auto* buttons = new QDialogButtonBox(this);
    connect(buttons->addButton(Text(text::OK), QDialogButtonBox::AcceptRole), &QPushButton::clicked, this,
        &QDialog::accept);
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(tree);
    layout->addWidget(buttons);
    resize(520, 400);
}
