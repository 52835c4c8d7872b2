/*
 * Lets the user edit a DicomExportProfile that belongs to the caller and must outlive the dialog.
 * The constructor fills the controls from the profile, and accept writes them back. Until then the
 * profile isn't touched, so Cancel needs no undoing.
 */
#include "export/DicomOptionsDialog.h"

#include "export/ExportTexts.h"
#include "foundation/texts/Texts.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QPushButton>
#include <QVBoxLayout>

TDICOMExportOptionsDialog::TDICOMExportOptionsDialog(
    DicomExportProfile& profile, bool hasCompanionFiles, QWidget* parent)
    : QDialog(parent)
    , m_profile(profile)
{
    constexpr int kMargin = 16;
    setWindowTitle(Text(text::DicomOptions));
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(kMargin, kMargin, kMargin, kMargin);
    // Pairs each box with the option it stands for, so that accept can store them all in one loop.
    // A further option of type bool needs just one more call. The layout hands the boxes to the
    // dialog, which deletes them.
    const auto add = [&](text::Number name, bool DicomExportOptions::*option) {
        auto* box = new QCheckBox(Text(name));
        box->setChecked(profile.options.*option);
        layout->addWidget(box);
        m_boxes.emplace_back(box, option);
        return box;
    };
    add(text::WithPreprocessing, &DicomExportOptions::includePreprocessingFilter);
    add(text::WithStandardFilter, &DicomExportOptions::includeStandardFilter);
    add(text::WithMeasurementOverlay, &DicomExportOptions::includeMeasurementsOverlay);
    add(text::WithSideMarkers, &DicomExportOptions::includeMarkers);
    QCheckBox* turned = add(text::WithOrientation, &DicomExportOptions::includeMirrorRotate);
    QCheckBox* always = add(text::WithOwnOrientation, &DicomExportOptions::applyCustomMirrorRotate);
    QWidget* orientation = MakeOrientation();
    layout->addWidget(orientation);
    // Captures the pointers by value because the connections use it after the constructor has
    // returned. Disabled controls keep their state, and accept stores it all the same.
    const auto update = [=] {
        always->setEnabled(turned->isChecked());
        orientation->setEnabled(turned->isChecked() && always->isChecked());
    };
    connect(turned, &QCheckBox::toggled, this, update);
    connect(always, &QCheckBox::toggled, this, update);
    // The boxes got their values before they were connected, so no signal has set the initial
    // state yet.
    update();

    m_companionFiles = new QCheckBox(Text(text::WithCompanionFiles));
    m_companionFiles->setChecked(profile.withCompanionFiles);
    // Hidden rather than left out: accept reads the box in either case and so hands the old value
    // back unchanged.
    m_companionFiles->setVisible(hasCompanionFiles);
    layout->addWidget(m_companionFiles);

    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    buttons->button(QDialogButtonBox::Cancel)->setText(Text(text::CancelQuestion));
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    layout->addSpacing(kMargin);
    layout->addWidget(buttons);
    layout->setSizeConstraint(QLayout::SetFixedSize);
}

QWidget* TDICOMExportOptionsDialog::MakeOrientation()
{
    constexpr int kIndent = 24;
    const Orientation orientation = m_profile.options.customMirrorRotateState;
    m_turn = new QComboBox;
    // The position in the list is the number of quarter turns, 0 to 3. Both the line that selects
    // the current entry and accept count on this order.
    for (const int degrees : {0, 90, 180, 270})
        m_turn->addItem(QStringLiteral("%1°").arg(degrees));
    m_turn->setCurrentIndex(orientation.QuarterTurns());
    m_topBottom = new QCheckBox(Text(text::MirrorTopAndBottom));
    // A left-right mirroring equals a top-bottom one with a half turn, so this box and the turns
    // can show every orientation. The left-right box therefore starts empty.
    m_topBottom->setChecked(orientation.IsMirrored());
    m_leftRight = new QCheckBox(Text(text::MirrorLeftAndRight));

    auto* fields = new QWidget;
    auto* layout = new QFormLayout(fields);
    layout->setContentsMargins(kIndent, 0, 0, 0);
    layout->addRow(m_leftRight);
    layout->addRow(m_topBottom);
    layout->addRow(Text(text::RotatedClockwise), m_turn);
    return fields;
}

void TDICOMExportOptionsDialog::accept()
{
    for (const auto& [box, option] : m_boxes)
        m_profile.options.*option = box->isChecked();
    // Built anew from the unturned state, mirroring first and turning last; the other order would
    // give another result for 90° and 270°. Both mirror boxes together make a half turn, so with
    // 180° chosen as well the image ends up as it began.
    Orientation orientation;
    if (m_topBottom->isChecked())
        orientation = orientation.FlippedTopBottom();
    if (m_leftRight->isChecked())
        orientation = orientation.FlippedLeftRight();
    for (int turns = m_turn->currentIndex(); turns > 0; --turns)
        orientation = orientation.RotatedRight();
    m_profile.options.customMirrorRotateState = orientation;
    m_profile.withCompanionFiles = m_companionFiles->isChecked();
    QDialog::accept();
}
