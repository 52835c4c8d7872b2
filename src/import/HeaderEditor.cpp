/*
 * Lets the user complete the header of a new image in a modal dialog. EditHeader opens it if the
 * configuration asks for values. The constructor builds a field for each value that may be changed
 * and puts a function into m_values that reads it or, for the other values, one that returns the
 * present value. WriteOverrides calls these functions after OK and writes to the item's overrides,
 * so a cancelled dialog changes nothing. Comments once entered are kept in the configuration and
 * offered again.
 */
#include "import/HeaderEditor.h"

#include "foundation/dicom/CodeText.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/dicom/ExposureValues.h"
#include "foundation/frames/ItemOverrides.h"
#include "foundation/ini/IniFile.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/ScanConfig.h"
#include "frame/gui/MomentField.h"
#include "frame/gui/Suggestions.h"
#include "frame/services/ServiceAccessors.h"
#include "import/AskedValues.h"
#include "import/ImportTexts.h"
#include "import/PatientLines.h"
#include "platform/AnsiText.h"

#include <QApplication>
#include <QComboBox>
#include <QDesktopServices>
#include <QDialog>
#include <QDialogButtonBox>
#include <QFile>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRegularExpressionValidator>
#include <QUrl>

namespace {

// What the image will say: the user's earlier entry before the header.
QString ValueOf(IDataItem& item, DicomTag tag)
{
    // Needs an item with a dataset; EditHeader turns away the others.
    const TDataset& overrides = OverridesOf(item);
    return GetExposureText(overrides.Find(tag) ? overrides : *DatasetOf(&item), tag);
}

const QString kCommentSection = QStringLiteral("ImageComments");

QString CommentKey(int number)
{
    return QStringLiteral("Comment%1").arg(number);
}

// Reading ends at the first empty entry, so the numbers must run on from 0 without a gap, as
// KeepComment writes them.
QStringList LoadComments()
{
    QStringList comments;
    for (int i = 0; i < ScanConfig().MaxComments; ++i) {
        const QString comment = ScanConfig().ReadStringValue(kCommentSection, CommentKey(i), {});
        if (comment.isEmpty())
            break;
        comments << comment;
    }
    return comments;
}

// The newest comes first.
void KeepComment(const QString& comment)
{
    // With room for 3 and A, B, C kept, a new D gives D, A, B: the loop ends at MaxComments and C
    // drops out. A comment that is known already doesn't move to the front.
    QStringList comments = LoadComments();
    if (ScanConfig().FixedComments || comment.isEmpty() || comments.contains(comment))
        return;
    comments.prepend(comment);
    UpdateIniFile(ScanConfig().GetDefaultDataFile(), [&](TIniFile& file) {
        for (int i = 0; i < ScanConfig().MaxComments; ++i)
            if (i < comments.size())
                file.SetValue(kCommentSection, CommentKey(i), comments[i]);
            else
                file.RemoveKey(kCommentSection, CommentKey(i));
    });
}

QString ListPath(const char* name)
{
    return GetApplication()->GetMainDir() + QStringLiteral("RadiologyJournal/") + QLatin1String(name);
}

QStringList LoadList(const char* name)
{
    QFile file(ListPath(name));
    // A missing file is no error: the field then has no suggestions. Text mode turns Windows line
    // ends into plain ones, so no entry ends in a carriage return.
    if (!file.open(QIODevice::ReadOnly | QIODevice::Text))
        return {};
    return DecodeText(file.readAll()).split(u'\n', Qt::SkipEmptyParts);
}

// Takes a comma as the point that it is in many languages: without one, 2,5 mAs would be 25.
class NumberValidator : public QRegularExpressionValidator
{
public:
    using QRegularExpressionValidator::QRegularExpressionValidator;

    State validate(QString& text, int& cursor) const override
    {
        // One character replaces another, so the cursor stays right, and the field itself shows
        // the point.
        text.replace(u',', u'.');
        return QRegularExpressionValidator::validate(text, cursor);
    }
};

// Only what the element can hold
void LimitInput(QLineEdit& edit, DicomTag tag)
{
    // Nine digits fit a 32-bit integer. A decimal has at most 1 + 9 + 1 + 5 = 16 characters with
    // sign and point, which is what DICOM allows for DS. Exposure values take decimals even where
    // their element is IS. The patterns match an empty text, so a field can be cleared.
    const VR vr = DicomDictVR(tag);
    if (vr == VR::IS && !IsExposureValue(tag))
        edit.setValidator(
            new QRegularExpressionValidator(QRegularExpression(QStringLiteral("[+-]?\\d{0,9}")), &edit));
    else if (vr == VR::IS || vr == VR::DS)
        edit.setValidator(
            new NumberValidator(QRegularExpression(QStringLiteral("[+-]?\\d{0,9}(\\.\\d{0,5})?")), &edit));
    else
        edit.setMaxLength(vr == VR::CS ? 16 : vr == VR::LT ? 10240 : 64);
}

class HeaderEditor : public QDialog
{
public:
    HeaderEditor(IDataItem& item, HeaderEditing editing);

    void WriteOverrides();

private:
    QWidget* MakeField(const AskedValue& row, const QString& value);
    QString ProposeComment() const;

    IDataItem& m_item;
    QFormLayout* m_form;
    TMomentField* m_moment;
    const QDateTime m_firstMoment;
    std::map<DicomTag, std::function<QString()>> m_values; // read what the fields hold
};

HeaderEditor::HeaderEditor(IDataItem& item, HeaderEditing editing)
    : QDialog(QApplication::activeWindow())
    , m_item(item)
    , m_form(new QFormLayout)
    , m_moment(new TMomentField(this))
    , m_firstMoment(ContentMoment(
          ValueOf(item, tag::ContentDate), ValueOf(item, tag::ContentTime), QDateTime::currentDateTime()))
{
    const bool isStored = editing == HeaderEditing::Stored;
    setWindowTitle(Text(isStored ? text::EditStoredImageData : text::EditImageData));
    AddPatientLines(*m_form, item);
    m_moment->SetMoment(m_firstMoment);
    m_form->addRow(Text(text::Date), m_moment);

    QWidget* first = nullptr;
    for (const AskedValue& row : AskedValues()) {
        const QString value = row.tag == tag::ImageComments ? ProposeComment() : ValueOf(item, row.tag);
        // A value without a field is still written with the rest: a body part proposed as comment
        // reaches the image even if the comment isn't among the fields.
        if ((ScanConfig().HeaderModifierField & row.bit) == 0) {
            m_values[row.tag] = [value] { return value; };
            continue;
        }
        QWidget* const field = MakeField(row, value);
        m_form->addRow(Text(row.caption), field);
        if (!first)
            first = field;
    }

    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel, this);
    buttons->button(QDialogButtonBox::Ok)->setText(Text(isStored ? text::SaveShort : text::OK));
    buttons->button(QDialogButtonBox::Cancel)->setText(Text(text::CancelQuestion));
    connect(m_moment, &TMomentField::Changed, this, [this, ok = buttons->button(QDialogButtonBox::Ok)] {
        ok->setEnabled(m_moment->GetMoment().isValid());
    });
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    auto* side = new QHBoxLayout;
    side->addLayout(m_form, 1);
    side->addWidget(MakeThumbnail(item, this), 0, Qt::AlignTop);
    auto* layout = new QVBoxLayout(this);
    layout->addLayout(side);
    layout->addWidget(buttons);
    if (first)
        first->setFocus();
}

// The body part, as long as nobody has written anything else
QString HeaderEditor::ProposeComment() const
{
    // No comment and the body part HAND give HAND; UNKNOWN, in capitals or not, gives nothing; an
    // existing comment wins.
    const QString comment = ValueOf(m_item, tag::ImageComments);
    const QString bodyPart = ValueOf(m_item, tag::BodyPartExamined).trimmed();
    const bool isKnown = bodyPart.toUpper() != QLatin1String("UNKNOWN");
    return comment.isEmpty() && isKnown ? bodyPart : comment;
}

QWidget* HeaderEditor::MakeField(const AskedValue& row, const QString& value)
{
    // Plain values get a line; comments and values with a list get an editable box. The reading
    // functions hold bare pointers to widgets that the dialog owns, so they must not be called
    // after its end.
    if (row.tag != tag::ImageComments && !row.listFile) {
        auto* edit = new QLineEdit(value, this);
        LimitInput(*edit, row.tag);
        m_values[row.tag] = [edit] { return edit->text().trimmed(); };
        return edit;
    }

    auto* choice = new QComboBox(this);
    choice->setEditable(true);
    SuggestEntries(*choice);
    choice->addItems(row.listFile ? LoadList(row.listFile) : LoadComments());
    // Must follow addItems, which selects the first entry of a box that was empty and would show
    // that instead of the value.
    choice->setEditText(value);
    LimitInput(*choice->lineEdit(), row.tag);
    m_values[row.tag] = [choice] { return choice->currentText().trimmed(); };
    if (!row.listFile)
        return choice;

    auto* more = new QPushButton(QStringLiteral("..."), this);
    // Otherwise Enter could open the list instead of accepting the dialog.
    more->setAutoDefault(false);
    more->setToolTip(Text(text::EditListHint));
    connect(more, &QPushButton::clicked, this,
        [file = ListPath(row.listFile)] { QDesktopServices::openUrl(QUrl::fromLocalFile(file)); });
    more->setEnabled(QFile::exists(ListPath(row.listFile)));
    auto* field = new QWidget(this);
    auto* layout = new QHBoxLayout(field);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(choice, 1);
    layout->addWidget(more);
    field->setFocusProxy(choice);
    return field;
}

void HeaderEditor::WriteOverrides()
{
    TDataset& overrides = OverridesOf(m_item);
    // Asked before anything is written. Without earlier overrides only the changed part is
    // written: a new time leaves the date of the header alone. Once either was overridden, both
    // are written, so that they stay in step.
    const bool hadMoment = overrides.Find(tag::ContentDate) || overrides.Find(tag::ContentTime);
    const QDateTime moment = m_moment->GetMoment();
    if (hadMoment || moment.date() != m_firstMoment.date())
        overrides.SetString(tag::ContentDate, DateToDicomDate(moment.date()));
    if (hadMoment || moment.time() != m_firstMoment.time())
        overrides.SetString(tag::ContentTime, TimeToDicomTime(moment.time()));
    for (const auto& [tag, value] : m_values)
        SetExposureText(overrides, tag, DicomDictVR(tag) == VR::CS ? CodeOf(value()) : value());
    // Needs an entry for ImageComments, which AskedValues must therefore contain: calling an empty
    // function would throw. The description is cut to the 64 characters that DICOM allows for it,
    // while the list of comments keeps the full text.
    if (const QString comment = m_values[tag::ImageComments](); !comment.isEmpty()) {
        overrides.SetString(tag::SeriesDescription, comment.left(64));
        KeepComment(comment);
    }
}

}

bool EditHeader(IDataItem& item, HeaderEditing editing)
{
    if (!DatasetOf(&item))
        return false;
    // True tells the caller to go on; the overrides stay as they are.
    if (!IsAnyValueAsked())
        return true;
    HeaderEditor editor(item, editing);
    if (editor.exec() != QDialog::Accepted)
        return false;
    editor.WriteOverrides();
    return true;
}
