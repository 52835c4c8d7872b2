/*
 * Exports the active image, its series or the selection as picture files, DICOM files or one film,
 * with a preview of the active image. The constructor copies the views of the three scopes first,
 * and the fields built afterwards read those copies. Changes of type, size or options restart one
 * short timer, which draws the preview. Export completes the file name and leaves the work to
 * SaveAsFilm or SaveAsFiles, and the dialog closes if they succeed. Type and options are stored on
 * closing, also after a cancel.
 */
#include "export/pictures/ExportImagesForm.h"

#include "data/container/MeantImages.h"
#include "export/ExportNames.h"
#include "export/ExportProgress.h"
#include "export/ExportTexts.h"
#include "export/pictures/ExportActive.h"
#include "export/pictures/ExportSettingsPage.h"
#include "export/pictures/ExportTarget.h"
#include "export/pictures/Film.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/ImageExportConfig.h"
#include "frame/gui/PatientViews.h"
#include "frame/gui/PushButton.h"
#include "frame/gui/WindowSize.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"
#include "interfaces/Viewer.h"
#include "platform/Exception.h"
#include "viewer/exchange/MakePicture.h"
#include "viewer/views/ViewItemCloner.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QDir>
#include <QFileDialog>
#include <QFileInfo>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPainter>
#include <QRadioButton>
#include <QSlider>

namespace {

constexpr int kSpacing = 16;

struct FileKind
{
    const char* name;
    const char* extension;
};
// The order here is the order in the type box, and kJpeg is an index into it. A kind inserted
// before JPEG has to move kJpeg too.
constexpr FileKind kFileKinds[] = {{"DICOM", ".dcm"}, {"Windows Bitmap", ".bmp"}, {"JPEG", ".jpg"},
    {"PNG", ".png"}, {"TIFF", ".tif"}, {"AVI", ".avi"}};
constexpr int kJpeg = 2;

const QLatin1String kDicom(".dcm");
const QLatin1String kFilm(".avi");

// Shows the picture as large as there is room.
class PicturePreview : public QLabel
{
public:
    void Show(const QImage& picture)
    {
        m_picture = picture;
        update();
    }

protected:
    void paintEvent(QPaintEvent* event) override
    {
        QPainter painter(this);
        painter.fillRect(rect(), Qt::black);
        // Without a picture the label paints its text instead, which is how ShowPreview shows an
        // error.
        if (m_picture.isNull())
            return QLabel::paintEvent(event);
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
        // The picture keeps its proportions: one of 800 by 400 in a label of 400 by 400 gets 400
        // by 200, with 100 black rows above and below.
        QRect place({}, m_picture.size().scaled(size(), Qt::KeepAspectRatio));
        place.moveCenter(rect().center());
        const qreal ratio = devicePixelRatioF();
        // The picture is scaled to device pixels to stay sharp: at a ratio of 2, a place of 400 by
        // 200 gets an image of 800 by 400. The place already has the right proportions, so
        // ignoring them here just fills it exactly.
        painter.drawImage(
            place, m_picture.scaled(place.size() * ratio, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
    }

private:
    QImage m_picture;
};

// The list comes by value, so the caller's own list keeps its entries. Null views are dropped as
// well, since CopyViews looks into what it gets.
ExportedViews OnlyImages(ExportedViews views)
{
    std::erase_if(views, [](const auto& view) { return !view || !view->GetImageItem(); });
    return views;
}

// Views that aren't on the screen get the size that they would have there.
ExportedViews CopyViews(const ExportedViews& views, QSize tile)
{
    // A view that raises an Exception while it is copied is logged and doesn't stop the others, so
    // the result may be shorter than the input, or empty.
    ExportedViews copies;
    for (const auto& view : views)
        try {
            copies.push_back(TViewItemCloner::CloneViewItem(view));
            if (copies.back()->GetRenderSize().isEmpty())
                copies.back()->SetRenderSize(tile);
        } catch (const Exception& error) {
            LogWarning(QStringLiteral("Export"), error.Message());
        }
    return copies;
}

}

TExportImagesForm::TExportImagesForm(const std::shared_ptr<IViewItem>& active, QWidget* parent)
    : QDialog(parent)
    , m_preview(new PicturePreview)
{
    // This copy comes first because GetActive reads it: the loop below takes the tile size from
    // it, and later the size fields, the file name and the preview use it.
    m_views[Active] = {TViewItemCloner::CloneViewItem(active)};
    for (const auto& [scope, meant] :
        {std::pair(Series, ImageScope::ActiveSeries), std::pair(Selected, ImageScope::Selected)}) {
        m_views[scope] =
            CopyViews(OnlyImages(GetViewsOf(FindMeantImages(meant))), GetActive().GetRenderSize());
        // This is noted once, together with the copies. Images that finish loading while the
        // dialog is open don't join the export.
        m_isPartial[scope] = IsAnyBeingLoaded(m_views[scope]);
    }

    setWindowTitle(Text(text::ExportPicturesOrFilm));
    // The label also shows error messages, and plain text keeps Qt from reading markup into them.
    m_preview->setTextFormat(Qt::PlainText);
    m_preview->setAlignment(Qt::AlignCenter);
    m_preview->setMinimumSize(320, 240);
    auto* content = new QHBoxLayout;
    content->setSpacing(kSpacing);
    content->addWidget(m_preview, 1);
    content->addLayout(MakeSide());
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(kSpacing, kSpacing, kSpacing, kSpacing);
    layout->setSpacing(kSpacing);
    layout->addLayout(content, 1);
    layout->addLayout(MakeFileName());
    layout->addLayout(MakeButtons());
    ResizeToTexts(*this, {860, 560});

    // Starting the timer again begins the 100 ms anew, so dragging the slider draws one preview
    // when it rests instead of one for each step.
    m_previewDelay.setSingleShot(true);
    m_previewDelay.setInterval(100);
    m_previewDelay.callOnTimeout(this, [this] { ShowPreview(); });
    // These first calls have to wait until the fields exist: TypeChanged writes into the file
    // name, which MakeFileName creates after the side fields.
    ScopeChanged();
    TypeChanged();
}

QLayout* TExportImagesForm::MakeSide()
{
    m_type = new QComboBox;
    // The extension is stored as the item's data, where GetExtension finds it. The caption, such
    // as "PNG (*.png)", has the form of a Qt name filter, because Browse hands it to the file
    // dialog.
    for (const FileKind& kind : kFileKinds)
        m_type->addItem(
            QStringLiteral("%1 (*%2)").arg(QLatin1String(kind.name), QLatin1String(kind.extension)),
            QLatin1String(kind.extension));
    m_type->setCurrentIndex(kJpeg);
    // The mask is what done stored, so "*.png" selects PNG again. If no extension occurs in it,
    // JPEG stays selected.
    const QString last = ImageExportConfig().LastFileMask;
    for (int i = 0; i < m_type->count(); ++i)
        if (last.contains(m_type->itemData(i).toString(), Qt::CaseInsensitive))
            m_type->setCurrentIndex(i);
    // Connected after the index is set, since TypeChanged would otherwise run before the other
    // fields exist.
    connect(m_type, &QComboBox::currentIndexChanged, this, &TExportImagesForm::TypeChanged);

    auto* side = new QFormLayout;
    side->setHorizontalSpacing(kSpacing);
    side->setVerticalSpacing(kSpacing);
    side->setFieldGrowthPolicy(QFormLayout::AllNonFixedFieldsGrow);
    side->addRow(Text(text::Images), MakeScopes());
    side->addRow(Text(text::FileType), m_type);
    side->addRow(Text(text::Show), MakeOptions());
    side->addRow(Text(text::SizeHeading), MakeSize());
    return side;
}

QWidget* TExportImagesForm::MakeScopes()
{
    auto* fields = new QWidget;
    auto* layout = new QVBoxLayout(fields);
    layout->setContentsMargins({});
    m_scope = new QButtonGroup(this);
    for (const auto& [scope, name] : {std::pair(Active, text::ActiveImage),
             std::pair(Series, text::SeriesOption), std::pair(Selected, text::Selection)}) {
        auto* choice = new QRadioButton(TextWithCount(name, m_views[scope].size()));
        choice->setEnabled(!m_views[scope].empty());
        // The button's id is the scope, so checkedId can serve as the index into m_views and
        // m_isPartial.
        m_scope->addButton(choice, scope);
        layout->addWidget(choice);
    }
    // A selection of one image offers no more than the active image does, so the selection is
    // preset from two images on.
    m_scope->button(m_views[Selected].size() > 1 ? Selected : Active)->setChecked(true);
    // idClicked reports clicks of the user, not the setChecked above, so ScopeChanged can't run
    // here before m_count exists.
    connect(m_scope, &QButtonGroup::idClicked, this, &TExportImagesForm::ScopeChanged);
    m_count = new QLabel;
    layout->addWidget(m_count);
    return fields;
}

QWidget* TExportImagesForm::MakeOptions()
{
    auto* fields = new QWidget;
    auto* layout = new QVBoxLayout(fields);
    layout->setContentsMargins({});
    TImageExportConfig& config = ImageExportConfig();
    // Ties a check box to a configuration value. A click changes the value at once, for the other
    // exports too, and cancelling the dialog doesn't restore it.
    const auto add = [&](text::Number name, ConfigValue<bool>& value) {
        auto* box = new QCheckBox(Text(name));
        box->setChecked(value);
        connect(box, &QCheckBox::toggled, this, [this, &value](bool isChecked) {
            value = isChecked;
            m_previewDelay.start();
        });
        layout->addWidget(box);
        m_options.emplace_back(box, &value);
    };
    // The measurements must stay first: TypeChanged disables the options from the second on for
    // DICOM files.
    add(text::MeasurementsOption, config.ExportMeasurements);
    add(text::Annotations, config.ExportAnnotations);
    add(text::OverlaysOption, config.ExportOverlays);
    add(text::GreyScale, config.ConvertToGrayscale);
    return fields;
}

QWidget* TExportImagesForm::MakeSize()
{
    constexpr int kLargeImage = 1024;
    const QSize size = GetPictureSize(GetActive());
    m_sizeFields = new QWidget;
    m_scale = new QSlider(Qt::Horizontal);
    // A picture whose longer side exceeds 1024 pixels can only be reduced, while a smaller one can
    // grow to three times its size. So 2000 by 1500 ends at 100%, and 800 by 600 may reach 300%.
    m_scale->setRange(1, std::max(size.width(), size.height()) > kLargeImage ? 100 : 300);
    m_scale->setValue(100);
    // Connected after range and value are set, because ShowSize needs the label m_size, which is
    // created further down.
    connect(m_scale, &QSlider::valueChanged, this, &TExportImagesForm::ShowSize);

    auto* usual = new QHBoxLayout;
    for (const int percent : {25, 50, 75, 100, 150}) {
        auto* button = new QPushButton(QStringLiteral("%1%").arg(percent));
        // Otherwise the button would become the default one while it has the focus, and Enter
        // would press it instead of starting the export.
        button->setAutoDefault(false);
        button->setFixedWidth(button->fontMetrics().horizontalAdvance(QStringLiteral("100%")) + kSpacing);
        // For a large image the slider ends at 100, so the button for 150% is disabled.
        button->setEnabled(percent <= m_scale->maximum());
        connect(button, &QPushButton::clicked, this, [this, percent] { m_scale->setValue(percent); });
        usual->addWidget(button);
    }
    m_size = new QLabel;
    auto* layout = new QVBoxLayout(m_sizeFields);
    layout->setContentsMargins({});
    layout->addWidget(m_scale);
    layout->addLayout(usual);
    layout->addWidget(m_size);
    return m_sizeFields;
}

QLayout* TExportImagesForm::MakeFileName()
{
    // The extension is left to the first call of TypeChanged, which appends it.
    m_fileName = new QLineEdit(QDir(GetExportFolder()).filePath(GetExportName(*GetActive().GetDataItem())));
    auto* browse = new QPushButton(QStringLiteral("..."));
    browse->setToolTip(Text(text::Choose));
    browse->setAutoDefault(false);
    connect(browse, &QPushButton::clicked, this, [this] { Guarded([this] { Browse(); }); });
    auto* layout = new QHBoxLayout;
    layout->addWidget(new QLabel(Text(text::FileName)));
    layout->addWidget(m_fileName, 1);
    layout->addWidget(browse);
    return layout;
}

QLayout* TExportImagesForm::MakeButtons()
{
    QPushButton* const settings = MakePushButton(text::ExportSettingsCommand, [this] { ShowSettings(); });
    auto* start = new QPushButton(Text(text::Export));
    start->setDefault(true);
    connect(start, &QPushButton::clicked, this, [this] { Guarded([this] { Export(); }); });
    auto* cancel = new QPushButton(Text(text::CancelQuestion));
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    auto* layout = new QHBoxLayout;
    layout->addWidget(settings);
    layout->addStretch();
    layout->addWidget(start);
    layout->addWidget(cancel);
    return layout;
}

const ExportedViews& TExportImagesForm::GetViews() const
{
    // MakeScopes checks one of the buttons, and the group keeps one checked, so the id is a valid
    // index here.
    return m_views[m_scope->checkedId()];
}

QString TExportImagesForm::GetExtension() const
{
    return m_type->currentData().toString();
}

double TExportImagesForm::GetScale() const
{
    return m_scale->value() / 100.0;
}

void TExportImagesForm::ScopeChanged()
{
    QStringList lines;
    // A single image needs no count. None or several are worth telling.
    if (const std::size_t count = GetViews().size(); count != 1)
        lines << Text(text::ImagesToExport).replace(QLatin1String("%d"), QString::number(count));
    if (m_isPartial[m_scope->checkedId()])
        lines << Text(text::OthersBeingLoaded);
    m_count->setText(lines.join(u'\n'));
}

void TExportImagesForm::TypeChanged()
{
    const QString extension = GetExtension();
    QString name = m_fileName->text();
    // Only the extension that was set here before is replaced: going from JPEG to PNG turns
    // "scan.jpg" into "scan.png", but a typed "scan.v2" becomes "scan.v2.png". On the first call
    // m_extension is empty and nothing is cut off.
    if (!m_extension.isEmpty() && name.endsWith(m_extension, Qt::CaseInsensitive))
        name.chop(m_extension.size());
    m_fileName->setText(name + extension);
    m_extension = extension;

    const bool isDicom = extension == kDicom;
    if (isDicom)
        m_scale->setValue(100);
    m_sizeFields->setEnabled(!isDicom);
    for (std::size_t i = 1; i < m_options.size(); ++i) // all but the measurements
        m_options[i].first->setEnabled(!isDicom);
    // Called even after setValue above, which sends no signal when the slider already stands at
    // 100.
    ShowSize();
}

void TExportImagesForm::ShowSize()
{
    const BitmapExportOptions options =
        WithSize(GetExtension() == kFilm ? GetFilmOptions() : BitmapExportOptions(), GetActive(), GetScale());
    m_size->setText(Text(text::PictureSize).arg(options.width).arg(options.height).arg(m_scale->value()));
    // The preview is restarted here, so changes of the slider and the type need no start of their
    // own.
    m_previewDelay.start();
}

void TExportImagesForm::ShowPreview()
{
    BitmapExportOptions options = GetPictureOptions();
    if (GetExtension() == kFilm)
        options = GetFilmOptions();
    if (GetExtension() == kDicom) {
        // The preview of a DICOM file begins with the film options and fixes the filters,
        // overlays, annotations and grey scale, whatever their boxes say. The measurements aren't
        // set here, and theirs is the one box that stays enabled for DICOM.
        options = GetFilmOptions();
        options.includePreprocessingFilter = options.includeStandardFilter = true;
        options.includeDicomOverlays = true; // a DICOM file always keeps its overlays
        options.includeAnnotations = options.grayscale = false;
    }
    options = WithSize(options, GetActive(), GetScale());
    const QSize size(options.width, options.height);
    // The preview never needs more pixels than kSeenWhole, and boundedTo keeps small pictures from
    // growing. If that limit were 1000 by 1000, an export of 4000 by 2000 would be previewed at
    // 1000 by 500, and one of 500 by 250 as it is.
    const QSize shown = size.boundedTo(size.scaled(kSeenWhole, Qt::KeepAspectRatio));
    options.width = shown.width();
    options.height = shown.height();
    // Stays null when MakePicture raises, and Show then lets the label paint the error text. The
    // error must end here, since the call comes from a timer and not from a caller who could
    // handle it.
    QImage picture;
    try {
        picture = MakePicture(m_views[Active].front(), options);
    } catch (const std::exception& error) {
        m_preview->setText(QString::fromUtf8(error.what()));
    }
    // The constructor creates m_preview as a PicturePreview, so the cast holds.
    static_cast<PicturePreview*>(m_preview)->Show(picture);
}

void TExportImagesForm::ShowSettings()
{
    ShowPage(QLatin1String(kExportSettingsPage), this);
    // A box that really changes sends toggled, which writes the same value back and restarts the
    // preview.
    for (const auto& [box, value] : m_options) // the user may have changed the defaults on that page
        box->setChecked(*value);
}

void TExportImagesForm::Browse()
{
    // The file dialog doesn't ask about overwriting, because MayReplace does so on export, when
    // the final names are known.
    const QString name = QFileDialog::getSaveFileName(this, windowTitle(), m_fileName->text(),
        m_type->currentText(), nullptr, QFileDialog::DontConfirmOverwrite);
    if (!name.isEmpty())
        m_fileName->setText(name);
}

void TExportImagesForm::Export()
{
    const ExportedViews& views = GetViews();
    const QString typed = m_fileName->text().trimmed();
    // Without a name or a view, or with a folder as the name, nothing starts and the user is led
    // back to the field.
    if (typed.isEmpty() || views.empty() || QFileInfo(typed).isDir())
        return m_fileName->setFocus();
    // A bare name goes into the export folder, while an absolute path stays as typed. With JPEG
    // chosen, "scan" becomes "scan.jpg" there, and "scan.png" becomes "scan.png.jpg".
    QString fileName = QDir(GetExportFolder()).absoluteFilePath(typed);
    if (!fileName.endsWith(GetExtension(), Qt::CaseInsensitive))
        fileName += GetExtension();
    // After a refusal or a cancelled run the dialog stays open with its settings, for another try.
    if (GetExtension() == kFilm ? SaveAsFilm(views, fileName) : SaveAsFiles(views, fileName))
        accept();
}

bool TExportImagesForm::SaveAsFiles(const ExportedViews& views, const QString& fileName)
{
    const QStringList names = NameExportedFiles(views, fileName);
    if (!MayReplace(names))
        return false;
    // The folder is taken over after MayReplace has agreed, so a refusal leaves the export folder
    // as it was.
    UseExportFolder(QFileInfo(fileName).path());
    return RunExport(
        m_run, int(views.size()), [&] { ExportViews(m_run, views, names, GetScale()); }, this);
}

// A film shows images of one patient only: who gets it shall see nobody else's.
bool TExportImagesForm::SaveAsFilm(const ExportedViews& views, const QString& fileName)
{
    const PatientViews own = KeepViewsOfPatient(views, *GetActive().GetDataItem());
    // The order spares needless questions: with no view left nothing is asked, and replacing a
    // file comes up after the user has agreed to leave out the others.
    if (own.views.empty() || !ConfirmWithoutOthers(own) || !MayReplace({fileName}))
        return false;
    UseExportFolder(QFileInfo(fileName).path());
    return SaveFilm(m_run, own.views, GetScale(), fileName, this);
}

// Accepting and rejecting both end here, so the file type and the options that the boxes changed
// are saved either way.
void TExportImagesForm::done(int result)
{
    ImageExportConfig().LastFileMask = u'*' + GetExtension();
    ImageExportConfig().SaveToDefaultFile();
    QDialog::done(result);
}
