/*
 * Lets the user choose part of a stack, then builds a volume from it in a worker thread. Until OK,
 * each change of the scale or the density slider runs UpdateFacts(), which recomputes m_part;
 * accept() hands the range of that part to the worker. Build() never touches a widget: it posts
 * calls to the main thread, where ShowProgress(), Finish() and Fail() run if the form still
 * exists. Success, failure and the loss of the series all close the form through m_end.
 */
#include "viewer/mpr/MPRProgressForm.h"

#include "foundation/identity/PersonName.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/Texts.h"
#include "interfaces/Buffers.h"
#include "interfaces/ResourceCtrl.h"
#include "viewer/ViewerTexts.h"
#include "viewer/mpr/SliceScale.h"

#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLabel>
#include <QPointer>
#include <QProgressBar>
#include <QPushButton>
#include <QSlider>

namespace {

// A slider holds whole numbers only: its value divided by this is the density from 0 to 1, so 250
// means 0.25.
constexpr int kDensitySteps = 1000;

QString Millimetres(double length)
{
    return QString::number(length, 'f', 2) + QStringLiteral(" mm");
}

}

void RequireMemory(std::int64_t bytes)
{
    // Without this service nothing can be measured, and the volume is tried anyway.
    const auto resources = FindService<IResourceCtrl>();
    if (!resources || resources->GetAvailablePhysicalMemory() >= bytes)
        return;
    // Caches are given up only when the first measurement falls short; the second one then
    // decides.
    if (const auto allocator = FindService<IBufferAllocator>())
        allocator->ReleaseCachedBuffers();
    if (resources->GetAvailablePhysicalMemory() < bytes)
        throw Exception(QStringLiteral("Not enough physical memory available!"));
}

TfrmMPRProgress::TfrmMPRProgress(Request request, QWidget* parent)
    : QDialog(parent)
    , m_request(std::move(request))
    , m_scale(new TSliceScale(m_request.stack, this))
    , m_density(new QSlider(Qt::Horizontal, this))
    , m_choice(new QWidget(this))
    , m_progress(new QProgressBar(this))
{
    // The form has to be created with new, since Qt deletes it after closing.
    setAttribute(Qt::WA_DeleteOnClose);
    setWindowTitle(Text(text::BuildingTheVolume) + QStringLiteral(" - ")
        + PersonNameToDisplayText(m_request.reference->GetPatientName()));
    // Without this service the loss of the series is still noticed while building, in
    // ShowProgress() and Finish().
    if (const auto gui = FindService<IGUIManager>())
        m_subscription = gui->AddObserver(this);
    m_density->setRange(0, kDensitySteps);
    m_progress->setRange(0, 100);
    m_progress->hide();

    auto* grid = new QGridLayout(m_choice);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setHorizontalSpacing(16);
    // Puts a title and its value side by side and files the value's label under the title's
    // number. UpdateFacts() looks the labels up by that number; for a title not added here the map
    // would give it a null pointer.
    const auto addFact = [&](int row, int column, text::Number title) {
        grid->addWidget(new QLabel(Text(title), m_choice), row, column);
        auto* value = new QLabel(m_choice);
        value->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
        grid->addWidget(value, row, column + 1);
        m_facts[title] = value;
    };
    const auto addTitle = [&](int row, text::Number title) {
        auto* label = new QLabel(Text(title), m_choice);
        QFont font = label->font();
        font.setBold(true);
        label->setFont(font);
        grid->addWidget(label, row, 0, 1, 4);
    };
    addTitle(0, text::PartOfTheSeries);
    grid->addWidget(m_scale, 1, 0, 1, 4);
    addFact(2, 0, text::Slices);
    addFact(2, 2, text::SmallestDistance);
    addFact(3, 0, text::VolumeLength);
    addFact(3, 2, text::LargestDistance);
    addFact(4, 2, text::MeanDistance);
    grid->setRowMinimumHeight(5, 12);
    addFact(6, 0, text::SlicesOfTheVolume);
    addFact(6, 2, text::SliceDistance);
    grid->addWidget(m_density, 7, 0, 1, 4);
    grid->setColumnStretch(1, 1);
    grid->setColumnStretch(3, 1);

    auto* buttons = new QDialogButtonBox(this);
    m_ok = buttons->addButton(Text(text::OK), QDialogButtonBox::AcceptRole);
    buttons->addButton(Text(text::CancelQuestion), QDialogButtonBox::RejectRole);
    auto* layout = new QVBoxLayout(this);
    layout->setSpacing(12);
    layout->addWidget(m_choice);
    layout->addWidget(m_progress);
    layout->addWidget(buttons);
    // The window follows its content: it shrinks once the choice is hidden, and the user can't
    // resize it.
    layout->setSizeConstraint(QLayout::SetFixedSize);

    connect(buttons, &QDialogButtonBox::accepted, this, &TfrmMPRProgress::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &TfrmMPRProgress::reject);
    connect(m_scale, &TSliceScale::Changed, this, &TfrmMPRProgress::UpdateFacts);
    connect(m_density, &QSlider::valueChanged, this, &TfrmMPRProgress::UpdateFacts);
    // No signal has come yet, so the first facts, m_part and the state of OK are set by hand.
    UpdateFacts();
    m_ok->setDefault(true);
    m_ok->setFocus();
}

TfrmMPRProgress::~TfrmMPRProgress() = default;

void TfrmMPRProgress::ViewsChanged(ISeriesArea&)
{
    // By the time the queued call runs, the form may have been closed or not yet shown, hence the
    // test for visibility. If it has been deleted, Qt drops the call.
    const auto closeWhenOver = [this] {
        if (isVisible() && !m_request.isWanted())
            m_end.Take([this] { reject(); });
    };
    QMetaObject::invokeMethod(this, closeWhenOver, Qt::QueuedConnection); // the series may come back at once
}

void TfrmMPRProgress::UpdateFacts()
{
    // A slider at 500 gives a density of 0.5, halfway between the number of chosen slices and the
    // most the volume may get.
    m_part = DescribeSubVolume(
        m_request.stack, m_scale->GetFrom(), m_scale->GetTo(), double(m_density->value()) / kDensitySteps);
    // The text is made before the part is tested, so OutputDistance() below is called for an
    // unusable part too.
    const auto show = [&](text::Number title, const QString& text, const char* unknown) {
        m_facts[title]->setText(m_part.IsUsable() ? text : QString::fromLatin1(unknown));
    };
    // The count is right even for a part too small to use, and tells the user why OK is disabled.
    m_facts[text::Slices]->setText(QString::number(m_part.count));
    show(text::SmallestDistance, Millimetres(m_part.smallestDistance), "?? mm");
    show(text::LargestDistance, Millimetres(m_part.largestDistance), "?? mm");
    show(text::MeanDistance, Millimetres(m_part.meanDistance), "?? mm");
    show(text::VolumeLength, Millimetres(m_part.length), "?? mm");
    show(text::SlicesOfTheVolume, QString::number(m_part.range.sliceCount), "??");
    show(text::SliceDistance, Millimetres(m_part.OutputDistance()), "?? mm");
    m_ok->setEnabled(m_part.IsUsable());
}

// QDialog::accept() is deliberately not called, as it would close the dialog. An existing worker
// means that building has begun, and a second OK does nothing.
void TfrmMPRProgress::accept()
{
    if (m_worker || !m_part.IsUsable())
        return;
    Guarded([this] {
        // Checked before anything is hidden: if it throws, the dialog still shows the choice and a
        // smaller part can be tried.
        RequireMemory(VolumeBytes(m_request.stack, m_part.range.sliceCount));
        m_choice->hide();
        m_ok->hide();
        m_progress->setValue(0);
        // The layout fixes the window to its content, so without this the bar would shrink to its
        // own small width.
        m_progress->setMinimumWidth(m_scale->width());
        m_progress->show();
        // Qt ignores a new modality while a window is visible; it takes effect when the window is
        // shown again.
        hide();
        setWindowModality(Qt::NonModal); // the user works on meanwhile
        show();
        activateWindow();
        // Members are destroyed in reverse order, so the worker goes before m_request, which
        // Build() reads from the other thread.
        m_worker = std::make_unique<TWorker<StackRange>>(QStringLiteral("VolumeBuilder"),
            [this](const StackRange& range, const std::stop_token& stop) { Build(range, stop); });
        m_worker->Enqueue(m_part.range);
    });
}

// Runs in the worker's thread, which ends before the dialog does.
void TfrmMPRProgress::Build(const StackRange& range, const std::stop_token& stop)
{
    // The pointer is tested in the main thread, where the form is also deleted, so the form can't
    // vanish between the test and the call.
    const auto tell = [self = QPointer(this)](auto call) {
        RunInMainThread([self, call] {
            if (self)
                call(*self);
        });
    };
    try {
        // Only a new whole percent is sent, which keeps the event queue short: 0.374 sends 37,
        // 0.378 nothing, 0.385 sends 38. Zero isn't sent, as the bar already stands there.
        int shown = 0;
        const auto progress = [&](double part) {
            if (const int percent = static_cast<int>(part * 100); percent != std::exchange(shown, percent))
                tell([percent](TfrmMPRProgress& form) { form.ShowProgress(percent); });
        };
        const auto volume = BuildVolume(m_request.stack, *m_request.reference, range, progress, stop);
        // The call holds its own reference, so the volume lives on after this function returns.
        tell([volume](TfrmMPRProgress& form) { form.Finish(volume); });
    } catch (const EAbort&) { // the dialog is closing
    } catch (const std::bad_alloc&) {
        // This handler has to precede the one for std::exception, the base of bad_alloc, else the
        // user would read the library's bare text.
        tell([](TfrmMPRProgress& form) { form.Fail(QStringLiteral("Not enough memory available!")); });
    } catch (const std::exception& error) {
        tell([text = QString::fromUtf8(error.what())](TfrmMPRProgress& form) { form.Fail(text); });
    }
}

void TfrmMPRProgress::ShowProgress(int percent)
{
    m_progress->setValue(percent);
    if (!m_request.isWanted())
        m_end.Take([this] { reject(); });
}

void TfrmMPRProgress::Finish(const std::shared_ptr<const Volume>& volume)
{
    m_end.Take([this, volume] {
        // Callback and answer are fetched before close(), because the form deletes itself after
        // it; from then on no member is read.
        const auto show = m_request.onBuilt;
        const bool isWanted = m_request.isWanted();
        close();
        if (isWanted)
            Guarded([&] { show(volume); });
    });
}

void TfrmMPRProgress::Fail(const QString& message)
{
    m_end.Take([this, message] {
        close();
        ShowMessage(message, MessageKind::Error);
    });
}
