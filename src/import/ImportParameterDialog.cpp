/*
 * Asks for the date, time and comment of one picture in a modal dialog, and writes them into the
 * item's overrides once the user accepts. One moment field serves both radio buttons: switching
 * swaps its content, and its enabled state tells WriteOverrides which choice is active. A moment
 * entered by the user is remembered for the next dialog; cancelling changes neither it nor the
 * overrides.
 */
#include "import/ImportParameterDialog.h"

#include "foundation/dicom/DicomDateTime.h"
#include "foundation/frames/ItemOverrides.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/MomentField.h"
#include "import/ImportTexts.h"
#include "import/PatientLines.h"

#include <QApplication>
#include <QDialog>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>

namespace {

// What the user entered last: pictures of one visit come one after another.
QDateTime& LastMoment()
{
    static QDateTime moment = QDateTime::currentDateTime();
    return moment;
}

class ImportParameterDialog : public QDialog
{
public:
    explicit ImportParameterDialog(IDataItem& item);

    void WriteOverrides(IDataItem& item) const;

private:
    QGroupBox* MakeMomentChoice();

    const QDateTime m_fileMoment;
    // Holds the user's own moment while the field shows that of the file. It lags behind while the
    // user types, so WriteOverrides reads the field instead.
    QDateTime m_ownMoment;
    QPlainTextEdit* m_comment;
    TMomentField* m_moment;
};

// The item must have a dataset, since it is dereferenced here unchecked; AskImportParameters sees
// to that.
ImportParameterDialog::ImportParameterDialog(IDataItem& item)
    : QDialog(QApplication::activeWindow())
    , m_fileMoment(ContentMoment(DatasetOf(&item)->GetString(tag::ContentDate),
          DatasetOf(&item)->GetString(tag::ContentTime), QDateTime::currentDateTime()))
    , m_comment(new QPlainTextEdit(this))
    , m_moment(new TMomentField(this))
{
    const TDataset& overrides = OverridesOf(item);
    // Date and time fall back separately: an override with a date but no time keeps its date and
    // gets the time of LastMoment.
    m_ownMoment = ContentMoment(
        overrides.GetString(tag::ContentDate), overrides.GetString(tag::ContentTime), LastMoment());
    // An override counts when it is found, even if its text is empty.
    m_comment->setPlainText(
        (overrides.Find(tag::ImageComments) ? overrides : *DatasetOf(&item)).GetString(tag::ImageComments));
    m_comment->setTabChangesFocus(true);

    setWindowTitle(Text(text::ImportAPicture));
    auto* form = new QFormLayout;
    AddPatientLines(*form, item);
    form->addRow(Text(text::ImageComment), m_comment);
    auto* side = new QHBoxLayout;
    side->addLayout(form, 1);
    side->addWidget(MakeThumbnail(item, this), 0, Qt::AlignTop);
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel, this);
    buttons->button(QDialogButtonBox::Ok)->setText(Text(text::SaveShort));
    buttons->button(QDialogButtonBox::Cancel)->setText(Text(text::CancelQuestion));
    connect(m_moment, &TMomentField::Changed, this, [this, ok = buttons->button(QDialogButtonBox::Ok)] {
        ok->setEnabled(m_moment->GetMoment().isValid());
    });
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    auto* layout = new QVBoxLayout(this);
    layout->addLayout(side);
    layout->addWidget(MakeMomentChoice());
    layout->addWidget(buttons);
}

QGroupBox* ImportParameterDialog::MakeMomentChoice()
{
    auto* group = new QGroupBox(Text(text::DateOfTheImage), this);
    auto* ofFile = new QRadioButton(Text(text::FileDate), group);
    auto* own = new QRadioButton(Text(text::OtherDateAndTime), group);
    // The starting state is set by hand, because the second button starts unchecked and so sends
    // no toggled signal.
    m_moment->SetMoment(m_fileMoment);
    m_moment->setEnabled(false);
    ofFile->setChecked(true);
    connect(own, &QRadioButton::toggled, this, [this](bool isOwn) {
        // The entry must be saved before SetMoment overwrites it. After typing 14:30, a switch to
        // the file date and back shows 14:30 again.
        if (!isOwn)
            m_ownMoment = m_moment->GetMoment();
        m_moment->SetMoment(isOwn ? m_ownMoment : m_fileMoment);
        m_moment->setEnabled(isOwn);
    });
    auto* layout = new QVBoxLayout(group);
    layout->addWidget(ofFile);
    layout->addWidget(own);
    layout->addWidget(m_moment);
    return group;
}

void ImportParameterDialog::WriteOverrides(IDataItem& item) const
{
    const QDateTime moment = m_moment->GetMoment();
    // A disabled field shows the file's moment, which must not become the preset for the next
    // picture.
    if (m_moment->isEnabled())
        LastMoment() = moment;
    TDataset& overrides = OverridesOf(item);
    overrides.SetString(tag::ContentDate, DateToDicomDate(moment.date()));
    overrides.SetString(tag::ContentTime, TimeToDicomTime(moment.time()));
    overrides.SetString(tag::ImageComments, m_comment->toPlainText());
}

}

bool AskImportParameters(IDataItem& item)
{
    // Without a dataset no dialog appears, and the caller gets the same answer as for a cancel.
    if (!DatasetOf(&item))
        return false;
    ImportParameterDialog dialog(item);
    if (dialog.exec() != QDialog::Accepted)
        return false;
    dialog.WriteOverrides(item);
    return true;
}
