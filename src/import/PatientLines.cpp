/*
 * Supplies the parts that dialogs for new images share: rows that name the patient, a thumbnail
 * label, and a moment put together from DICOM texts.
 */
#include "import/PatientLines.h"

#include "foundation/identity/PersonName.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "interfaces/DataItem.h"
#include "interfaces/SmallPic.h"

#include <QFormLayout>
#include <QLabel>

void AddPatientLines(QFormLayout& form, const IDataItem& item)
{
    for (const auto& [caption, text] :
        {std::pair(text::PatientName, PersonNameToDisplayText(item.GetPatientName())),
            {text::PatientID, item.GetPatientID()}}) {
        auto* label = new QLabel(form.parentWidget());
        // Keeps a name or ID that contains markup characters from being rendered as rich text.
        label->setTextFormat(Qt::PlainText);
        label->setText(text);
        form.addRow(Text(caption), label);
    }
}

QLabel* MakeThumbnail(IDataItem& item, QWidget* parent)
{
    auto* label = new QLabel(parent);
    // Without a picture the label stays empty but is still returned, so callers can lay it out
    // unchecked.
    if (const auto* picture = Supports<ISmallPic>(&item); picture && !picture->IsEmpty())
        label->setPixmap(QPixmap::fromImage(picture->GetBitmap()));
    return label;
}

QDateTime ContentMoment(const QString& date, const QString& time, const QDateTime& missing)
{
    const QDate day = DateOfDicomText(date);
    const QTime hour = TimeOfDicomText(time);
    // Drops the milliseconds: 14:30:25.417 becomes 14:30:25.
    const QTime now(missing.time().hour(), missing.time().minute(), missing.time().second());
    return QDateTime(day.isValid() ? day : missing.date(), hour.isValid() ? hour : now);
}
