/*
 * Edits the shared settings for the look of measurements in a modal dialog whose controls write
 * each change straight into them. The dialog holds no copy of the values: EditGraphicProperties
 * opens an edit before it and cancels or ends that edit afterwards, depending on how the dialog
 * was closed. The settings file is written only after OK.
 */
#include "filters/measurements/GraphicPropertiesForm.h"

#include "filters/ColourButton.h"
#include "filters/FiltersTexts.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/MeasureobjectsConfig.h"

#include <QDialog>
#include <QDialogButtonBox>
#include <QFontComboBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QSignalBlocker>
#include <QSpinBox>

namespace {

class TGraphicPropertiesForm : public QDialog
{
public:
    explicit TGraphicPropertiesForm(QWidget* parent)
        : QDialog(parent)
        , m_lineWidth(new QSpinBox(this))
        , m_lineColour(new ColourButton([this](auto& colour) { m_config.LinePenColor = colour; }, this))
        , m_font(new QFontComboBox(this))
        , m_fontSize(new QSpinBox(this))
        , m_fontColour(new ColourButton([this](auto& colour) { m_config.FontColor = colour; }, this))
    {
        setWindowTitle(Text(text::LookOfMeasurements));
        m_lineWidth->setRange(1, 20);
        m_fontSize->setRange(6, 72);
        m_font->setEditable(false);
        auto* layout = new QVBoxLayout(this);
        QFormLayout* line = AddGroup(*layout, text::LineHeading);
        line->addRow(Text(text::LineWidth), m_lineWidth);
        line->addRow(Text(text::Colour), m_lineColour);
        QFormLayout* text = AddGroup(*layout, text::Text);
        text->addRow(Text(text::FontHeading), m_font);
        text->addRow(Text(text::FontSize), m_fontSize);
        text->addRow(Text(text::Colour), m_fontColour);

        auto* buttons = new QDialogButtonBox(
            QDialogButtonBox::Ok | QDialogButtonBox::Reset | QDialogButtonBox::Cancel, this);
        layout->addWidget(buttons);
        connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
        connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
        // Defaults go into the settings alone, so the controls have to be filled again. Reset
        // neither closes the dialog nor ends the edit, so a later Cancel still leads to
        // CancelEdit.
        connect(buttons->button(QDialogButtonBox::Reset), &QPushButton::clicked, this, [this] {
            m_config.SetDefaults();
            ShowValues();
        });
        connect(
            m_lineWidth, &QSpinBox::valueChanged, this, [this](int width) { m_config.LinePenWidth = width; });
        connect(m_fontSize, &QSpinBox::valueChanged, this, [this](int size) { m_config.FontSize = size; });
        connect(m_font, &QFontComboBox::currentFontChanged, this,
            [this](const QFont& font) { m_config.FontName = font.family(); });
        ShowValues();
    }

private:
    QFormLayout* AddGroup(QVBoxLayout& layout, text::Number title)
    {
        auto* group = new QGroupBox(Text(title), this);
        layout.addWidget(group);
        return new QFormLayout(group);
    }
    void ShowValues()
    {
        // Without the blockers, filling a control would write its value back. A stored width of 25
        // is shown as 20, the top of the range; the settings keep 25 until the user changes the
        // width.
        const QSignalBlocker blockers[] = {
            QSignalBlocker(m_lineWidth), QSignalBlocker(m_font), QSignalBlocker(m_fontSize)};
        m_lineWidth->setValue(m_config.LinePenWidth);
        m_lineColour->SetColour(m_config.LinePenColor);
        m_font->setCurrentFont(QFont(m_config.FontName));
        m_fontSize->setValue(m_config.FontSize);
        m_fontColour->SetColour(m_config.FontColor);
    }

    // A reference, since the handlers must change the settings themselves and not a copy.
    TMeasureobjectsConfig& m_config = MeasureobjectsConfig();
    QSpinBox* m_lineWidth;
    ColourButton* m_lineColour;
    QFontComboBox* m_font;
    QSpinBox* m_fontSize;
    ColourButton* m_fontColour;
};

}

void EditGraphicProperties(QWidget* parent)
{
    TMeasureobjectsConfig& config = MeasureobjectsConfig();
    config.BeginEdit();
    // The dialog is a temporary and is gone once the condition is evaluated, so no handler can
    // write after the edit has been ended or cancelled. Closing the window without a button counts
    // as Cancel.
    if (TGraphicPropertiesForm(parent).exec() != QDialog::Accepted)
        return config.CancelEdit();
    config.EndEdit();
    config.SaveToDefaultFile();
}
