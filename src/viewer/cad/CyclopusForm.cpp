/*
 * Builds the panel that switches the marks of CAD findings and sets their threshold. The checkbox
 * writes to the filter and the slider to the shared configuration. Changes come back through
 * FilterChanged and ConfigurationChanged to UpdateControls, which sets the controls from the
 * filter and the configuration, so the panel also follows changes made elsewhere.
 */
#include "viewer/cad/CyclopusForm.h"

#include "filters/CommandButton.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "viewer/ViewerTexts.h"

#include <QCheckBox>
#include <QGridLayout>
#include <QLabel>
#include <QSignalBlocker>
#include <QSlider>
#include <QToolButton>

namespace {

constexpr int kSaveEvery = 500; // milliseconds

}

TCyclopusForm::TCyclopusForm(QWidget* parent)
    : TExtForm(parent)
    , m_filter(FindFilter(filterid::CADFindings))
    , m_save([] { GUIConfig().SaveToDefaultFile(); }, kSaveEvery)
{
    setObjectName(QStringLiteral("CyclopusModule"));
    auto* layout = new QVBoxLayout(AddScrolledContent());
    m_show = new QCheckBox(Text(text::ShowFindings), this);
    m_show->setToolTip(Text(text::ShowFindingsHint));
    connect(m_show, &QCheckBox::toggled, this, [this](bool isOn) {
        if (m_filter)
            m_filter->SetEnabled(isOn);
    });
    layout->addWidget(m_show);

    // One parent for the slider and its labels, so that UpdateControls can disable them together.
    m_limits = new QWidget(this);
    m_limits->setToolTip(Text(text::FindingThresholdHint));
    m_value = new QLabel;
    m_threshold = new QSlider(Qt::Horizontal);
    m_threshold->setRange(0, 100);
    m_threshold->setTickInterval(10);
    m_threshold->setTickPosition(QSlider::TicksBothSides);
    // Each step of the slider changes the configuration at once, while the file is written through
    // the throttle. The label is left to UpdateControls.
    connect(m_threshold, &QSlider::valueChanged, this, [this](int percent) {
        GUIConfig().CyclopusCADThreshold = percent;
        m_save.Request();
    });
    auto* grid = new QGridLayout(m_limits);
    grid->setContentsMargins({});
    grid->addWidget(new QLabel(Text(text::FindingThreshold)), 0, 0);
    grid->addWidget(m_value, 0, 1, Qt::AlignRight);
    grid->addWidget(m_threshold, 1, 0, 1, 2);
    grid->addWidget(new QLabel(Text(text::Low)), 2, 0);
    grid->addWidget(new QLabel(Text(text::High)), 2, 1, Qt::AlignRight);
    layout->addWidget(m_limits);
    layout->addWidget(MakeTools());
    layout->addStretch();

    // Listening starts when the controls exist, since a notification runs UpdateControls, which
    // uses them without a check for null.
    if (m_filter)
        m_subscriptions.push_back(m_filter->AddListener(this));
    m_subscriptions.push_back(GUIConfig().Attach(this));
    UpdateControls();
}

// Tools with which the user marks what he has found himself.
QWidget* TCyclopusForm::MakeTools()
{
    auto* row = new QWidget(this);
    auto* layout = new QHBoxLayout(row);
    layout->setContentsMargins({});
    // A name for which no button is made is skipped.
    for (const char* name : {"actPointer", "actCyclopusCircle"})
        if (QToolButton* const button = MakeCommandButton(QLatin1String(name), *row))
            layout->addWidget(button);
    layout->addStretch();
    return row;
}

void TCyclopusForm::UpdateControls()
{
    const bool isShown = m_filter && m_filter->GetEnabled();
    const int threshold = GUIConfig().CyclopusCADThreshold;
    // Without the blockers setChecked and setValue would emit their signals, and merely showing
    // the state would write it back to the filter and the configuration and request a save.
    const QSignalBlocker blockers[] = {QSignalBlocker(m_show), QSignalBlocker(m_threshold)};
    m_show->setEnabled(m_filter != nullptr);
    m_show->setChecked(isShown);
    m_threshold->setValue(threshold);
    // Only %1 is replaced, the second sign stays: 40 becomes 40%.
    m_value->setText(QStringLiteral("%1%").arg(threshold));
    m_limits->setEnabled(isShown);
}

Panel CyclopusPanel()
{
    return {.guid = "{D7AA0910-BE88-4FC6-B00E-0A6D337A90E5}",
        .name = "Cyclopus",
        .title = text::CADFindings,
        .icon = "zone-in",
        .command = {"{022181E2-AF61-4E52-B28A-E35AA358FEA2}", "actShowCyclopus"},
        .make = [](QWidget* parent) { return new TCyclopusForm(parent); },
        .tool = "Cyclopus"};
}
