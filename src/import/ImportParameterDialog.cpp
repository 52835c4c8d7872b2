#include "import/ImportParameterDialog.h"

#include "foundation/dicom/DicomDateTime.h"
#include "foundation/frames/ItemOverrides.h"
#include "foundation/texts/Texts.h"
#include "import/PatientLines.h"

#include <QApplication>
#include <QDateTimeEdit>
#include <QDialog>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>

namespace {

constexpr DicomTag kImageComment = 0x00204000;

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
    QDateTime m_ownMoment;
    QPlainTextEdit* m_comment;
    QDateTimeEdit* m_moment;
};

ImportParameterDialog::ImportParameterDialog(IDataItem& item)
    : QDialog(QApplication::activeWindow())
    , m_fileMoment(ContentMoment(DatasetOf(&item)->GetString(tag::ContentDate),
          DatasetOf(&item)->GetString(tag::ContentTime), QDateTime::currentDateTime()))
    , m_comment(new QPlainTextEdit(this))
    , m_moment(new QDateTimeEdit(this))
{
    const TDataset& overrides = OverridesOf(item);
    m_ownMoment = ContentMoment(
        overrides.GetString(tag::ContentDate), overrides.GetString(tag::ContentTime), LastMoment());
    m_comment->setPlainText(
        (overrides.Find(kImageComment) ? overrides : *DatasetOf(&item)).GetString(kImageComment));
    m_comment->setTabChangesFocus(true);

    setWindowTitle(QStringLiteral("#13704"));
    auto* form = new QFormLayout;
    AddPatientLines(*form, item);
    form->addRow(QStringLiteral("#10033"), m_comment);
    auto* side = new QHBoxLayout;
    side->addLayout(form, 1);
    side->addWidget(MakeThumbnail(item, this), 0, Qt::AlignTop);
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel, this);
    buttons->button(QDialogButtonBox::Ok)->setText(QStringLiteral("#9"));
    buttons->button(QDialogButtonBox::Cancel)->setText(QStringLiteral("#2"));
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    auto* layout = new QVBoxLayout(this);
    layout->addLayout(side);
    layout->addWidget(MakeMomentChoice());
    layout->addWidget(buttons);
    TranslateWindow(*this);
}

QGroupBox* ImportParameterDialog::MakeMomentChoice()
{
    auto* group = new QGroupBox(QStringLiteral("#13703"), this);
    auto* ofFile = new QRadioButton(QStringLiteral("#13701"), group);
    auto* own = new QRadioButton(QStringLiteral("#13702"), group);
    m_moment->setDisplayFormat(QLocale().dateFormat(QLocale::ShortFormat) + QStringLiteral(" HH:mm:ss"));
    m_moment->setCalendarPopup(true);
    m_moment->setDateTime(m_fileMoment);
    m_moment->setEnabled(false);
    ofFile->setChecked(true);
    connect(own, &QRadioButton::toggled, this, [this](bool isOwn) {
        if (!isOwn)
            m_ownMoment = m_moment->dateTime();
        m_moment->setDateTime(isOwn ? m_ownMoment : m_fileMoment);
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
    const QDateTime moment = m_moment->dateTime();
    if (m_moment->isEnabled())
        LastMoment() = moment;
    TDataset& overrides = OverridesOf(item);
    overrides.SetString(tag::ContentDate, DateToDicomDate(moment.date()));
    overrides.SetString(tag::ContentTime, TimeToDicomTime(moment.time()));
    overrides.SetString(kImageComment, m_comment->toPlainText());
}

}

bool AskImportParameters(IDataItem& item)
{
    if (!DatasetOf(&item))
        return false;
    ImportParameterDialog dialog(item);
    if (dialog.exec() != QDialog::Accepted)
        return false;
    dialog.WriteOverrides(item);
    return true;
}
