/*
 * Draws the histogram of the shown single-frame image and colours the values that lie inside the
 * current grey window. ShowView drives it: it shows the file's name and size, lets Count fill the
 * counts and the value range when the image is new, and reads the window anew. UpdateScrollBar and
 * PaintColumns both work from that range and the display mode, so the scroll bar must be updated
 * whenever the counts, the mode or the width change. Pixels that are still being loaded are asked
 * for again by a timer.
 */
#include "filters/histogram/HistogramForm.h"

#include "filters/FiltersTexts.h"
#include "filters/windowlevel/ActiveWindow.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/FormPlacement.h"
#include "interfaces/DataContainer.h"
#include "interfaces/DataItem.h"

#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QLocale>
#include <QPainter>
#include <QScrollBar>
#include <QTimer>

#include <numeric>

namespace {

constexpr int kRetryInterval = 100; // milliseconds
const QString kSection = QStringLiteral("HistogramInspector");

enum Scale
{
    Linear,
    Logarithmic
};

enum Display
{
    ValueByValue, // each column stands for one value
    AllValues
};

}

// The area for the columns. It holds no data of its own and lets the form paint, so a change of
// the form's data shows after an update of this widget.
class THistogramForm::Box : public QWidget
{
public:
    explicit Box(THistogramForm* form)
        : QWidget(form)
        , m_form(*form)
    {
        setMinimumSize(256, 160);
        setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    }

protected:
    void paintEvent(QPaintEvent*) override
    {
        QPainter painter(this);
        painter.fillRect(rect(), palette().base());
        m_form.PaintColumns(painter, size());
    }

private:
    const THistogramForm& m_form;
};

THistogramForm::THistogramForm(QWidget* parent)
    : TExtForm(parent)
    , m_display(new QComboBox(this))
    , m_scale(new QComboBox(this))
    , m_box(new Box(this))
    , m_scroll(new QScrollBar(Qt::Horizontal, this))
    , m_lowest(new QLabel(this))
    , m_highest(new QLabel(this))
    , m_fileName(new QLabel(this))
    , m_fileSize(new QLabel(this))
{
    setObjectName(kSection);
    setWindowTitle(kSection);
    m_display->addItems({Text(text::ValueByValue), Text(text::AllValues)});
    // Items are chosen by index, so the order of the texts must match the enum Display, and that
    // of the scales the enum Scale.
    m_display->setCurrentIndex(AllValues);
    m_scale->addItems({Text(text::LinearScale), Text(text::Logarithmic)});
    m_fileName->setTextFormat(Qt::PlainText); // folders on discs have any name
    m_fileName->setTextInteractionFlags(Qt::TextSelectableByMouse);
    // With its width ignored, a long path can't force the window to grow. The tooltip has the
    // whole name.
    m_fileName->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);

    auto* grid = new QGridLayout(this);
    const auto addField = [&](int row, int column, text::Number caption, QWidget* field) {
        grid->addWidget(new QLabel(Text(caption), this), row, column);
        grid->addWidget(field, row, column + 1);
    };
    addField(0, 0, text::View, m_display);
    addField(0, 2, text::DisplayMenu, m_scale);
    grid->addWidget(m_box, 1, 0, 1, 4);
    grid->addWidget(m_scroll, 2, 0, 1, 4);
    addField(3, 0, text::SmallestValue, m_lowest);
    addField(3, 2, text::LargestValue, m_highest);
    grid->addWidget(new QLabel(Text(text::FileName), this), 4, 0);
    grid->addWidget(m_fileName, 4, 1, 1, 3);
    grid->addWidget(new QLabel(Text(text::SizeInBytes), this), 5, 0);
    grid->addWidget(m_fileSize, 5, 1, 1, 3);
    grid->setColumnStretch(1, 1);
    grid->setColumnStretch(3, 1);

    connect(m_scroll, &QScrollBar::valueChanged, m_box, [this] { m_box->update(); });
    connect(m_scale, &QComboBox::activated, m_box, [this] { m_box->update(); });
    connect(m_display, &QComboBox::activated, this, [this] {
        UpdateScrollBar();
        m_box->update();
    });
    resize(560, 420);
    new TFormPlacement(*this, kSection);
}

void THistogramForm::resizeEvent(QResizeEvent* event)
{
    TExtForm::resizeEvent(event);
    // How many values fit depends on the width of the box.
    UpdateScrollBar();
}

void THistogramForm::ShowView(const std::shared_ptr<IViewItem>& view)
{
    auto image = view ? view->GetImageItem() : nullptr;
    // A multi-frame image is treated like no image, so the form is emptied.
    if (image && image->IsMultiFrame())
        image = nullptr;
    ShowFile(image.get());
    // Counting is skipped while the same image is shown and has counts. Empty counts lead here
    // again, which lets the retry work. The image is held weakly, so the form doesn't keep it in
    // memory.
    if (image != m_counted.lock() || !image || m_counts.empty()) {
        m_counts.clear();
        m_lowest->clear();
        m_highest->clear();
        m_counted = image;
        if (image && !Count(image))
            QTimer::singleShot(kRetryInterval, this, [this] { // the image is still being loaded
                // Another call of ShowView may have filled the counts while the timer ran.
                if (m_counts.empty())
                    Refresh();
            });
        UpdateScrollBar();
    }
    // Read on each call, even when the counts are kept, because the user can change the window
    // without changing the image.
    if (const auto setting = FindWindowLevel(view); setting && image) {
        const WindowLevelValues values = setting->GetValues();
        m_window = FindWindow({values.window, values.level}, image->GetFrameFacts(0).rescale,
            image->GetPixelDescription().isSigned);
    }
    m_box->update();
}

void THistogramForm::ShowFile(const IImageItem* image)
{
    const QString name = image ? image->GetFileName() : QString();
    m_fileName->setText(name);
    m_fileName->setToolTip(ToolTipText(name));
    const std::int64_t size = GetFileSize64(name);
    m_fileSize->setText(image
            ? QStringLiteral("%1   (%2 Bytes)").arg(FormatFileSize(size), QLocale().toString(size))
            : QString());
}

// False while the pixels aren't in memory. Colour images have no histogram.
bool THistogramForm::Count(const std::shared_ptr<IImageItem>& image)
{
    const PixelDescription& pixels = image->GetPixelDescription();
    // True means that no retry is needed, so an image that can't have a histogram ends the
    // attempts and leaves the counts empty.
    if (pixels.samplesPerPixel != 1)
        return true;
    const auto buffer = image->GetImageBuffer(0);
    if (!buffer) {
        // Asks for the pixels and doesn't wait for them. The status then decides whether ShowView
        // starts its timer: unloaded and loaded both end the attempts.
        if (const auto container = FindService<IDataContainer2>())
            container->GetDataLoader().LoadPixels(image, 0);
        const TAcquisitionStatus status = image->GetAcquisitionStatus(0);
        return status != TAcquisitionStatus::acqUnloaded && status != TAcquisitionStatus::acqLoaded;
    }
    // CountValues reads 16-bit words, so pictures with another pixel size are left without counts.
    if (buffer->GetBytesPerPixel() != 2)
        return true;
    // Held while the pixels are read, so that a writer can't change them during the count.
    const ReadGuard guard(buffer->GetSync());
    m_counts = CountValues(*buffer);
    m_range = FindValueRange(m_counts, pixels.isSigned);
    // Takes back the shift of signed pixels for the labels: place 32608 is shown as -160.
    const int offset = pixels.isSigned ? 32768 : 0;
    m_lowest->setNum(m_range.low - offset);
    m_highest->setNum(m_range.high - offset);
    return true;
}

void THistogramForm::UpdateScrollBar()
{
    // The number of values that don't fit when each has one column: 1000 values in a box 400 wide
    // leave 600 to scroll. When all values are shown there is nothing to scroll, and the position
    // falls back to 0.
    const int hidden = m_counts.empty() || m_display->currentIndex() == AllValues
        ? 0
        : std::max(m_range.high - m_range.low + 1 - m_box->width(), 0);
    m_scroll->setRange(0, hidden);
    m_scroll->setPageStep(m_box->width());
    m_scroll->setVisible(hidden > 0);
}

void THistogramForm::PaintColumns(QPainter& painter, QSize size) const
{
    if (m_counts.empty())
        return;
    const int first = m_range.low + m_scroll->value();
    const int all = m_range.high - m_range.low + 1;
    const int shown = m_display->currentIndex() == AllValues ? all : std::min(all, size.width());
    // Gives the first value of a column. The product needs 64 bits: column 32768 times 65536
    // values is already more than an int holds.
    const auto valueAt = [&](int x) {
        return first + static_cast<int>(std::int64_t{x} * shown / size.width());
    };

    std::vector<double> columns(size.width());
    for (int x = 0; x < size.width(); ++x) {
        const int begin = valueAt(x);
        // Each column covers at least one value. With 1000 values on 400 columns, column 1 adds up
        // the values 2 to 4 from the start. With 100 values on 400 columns, the columns 0 to 3 all
        // show the first value.
        const int end = std::max(valueAt(x + 1), begin + 1);
        const double count = std::accumulate(m_counts.begin() + begin, m_counts.begin() + end, 0.0);
        // Adding 1 gives an empty column the height 0, as the logarithm of 0 has no finite value.
        columns[x] = m_scale->currentIndex() == Logarithmic ? std::log(count + 1) : count;
    }
    // At least 1, so that the division below is never by zero when all shown columns are empty.
    const double highest = std::max(*std::ranges::max_element(columns), 1.0);
    const QColor inside = palette().color(QPalette::Highlight).lighter(160);
    const QColor outside = palette().color(QPalette::PlaceholderText);
    for (int x = 0; x < size.width(); ++x) {
        const int value = valueAt(x);
        const int height = qRound(columns[x] / highest * (size.height() - 1));
        // The colour follows the first value of the column, even when the column adds up several.
        // Heights are measured from the bottom, while the painter counts from the top.
        painter.fillRect(x, size.height() - height, 1, height,
            value >= m_window.low && value <= m_window.high ? inside : outside);
    }
}
