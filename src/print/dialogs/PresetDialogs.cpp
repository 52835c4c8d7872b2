#include "print/dialogs/PresetDialogs.h"

#include "foundation/texts/Texts.h"
#include "frame/gui/WindowSize.h"
#include "print/PrintTexts.h"

#include <QDialogButtonBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QSlider>
#include <QVBoxLayout>

namespace {

constexpr int kLongestName = 64;
constexpr int kGreyStep = 4;
constexpr int kGreySteps = 63;

}

TfrmPrintAddPreset::TfrmPrintAddPreset(const QStringList& existingNames, QWidget* parent)
    : QDialog(parent)
    , m_name(new QLineEdit)
{
    setWindowTitle(Text(text::NewPreset));
    m_name->setMaxLength(kLongestName);
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    QPushButton* ok = buttons->button(QDialogButtonBox::Ok);
    ok->setText(Text(text::OK));
    ok->setEnabled(false);
    buttons->button(QDialogButtonBox::Cancel)->setText(Text(text::Cancel));
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    connect(m_name, &QLineEdit::textChanged, this, [this, ok, existingNames] {
        const QString name = GetPresetNameText();
        ok->setEnabled(!name.isEmpty() && !existingNames.contains(name, Qt::CaseInsensitive));
    });

    auto* layout = new QVBoxLayout(this);
    layout->addWidget(new QLabel(Text(text::NameOfNewPreset)));
    layout->addWidget(m_name);
    layout->addWidget(buttons);
    ResizeToTexts(*this, {320, 110});
}

QString TfrmPrintAddPreset::GetPresetNameText() const
{
    return m_name->text().trimmed();
}

TfrmPrintCharacteristic::TfrmPrintCharacteristic(QWidget* parent)
    : QDialog(parent)
{
    setWindowTitle(Text(text::GreyForComparison));
    auto* patch = new QWidget;
    patch->setAutoFillBackground(true);
    auto* level = new QSlider(Qt::Horizontal);
    level->setRange(0, kGreySteps);
    const auto show = [patch](int step) {
        QPalette palette = patch->palette();
        const int grey = step * kGreyStep;
        palette.setColor(QPalette::Window, QColor(grey, grey, grey));
        patch->setPalette(palette);
    };
    connect(level, &QSlider::valueChanged, patch, show);
    static int lastLevel = kGreySteps / 2;
    connect(level, &QSlider::valueChanged, this, [](int step) { lastLevel = step; });
    level->setValue(lastLevel);
    auto* close = new QDialogButtonBox(QDialogButtonBox::Close);
    close->button(QDialogButtonBox::Close)->setText(Text(text::Close));
    connect(close, &QDialogButtonBox::rejected, this, &QDialog::reject);

    auto* bar = new QHBoxLayout;
    bar->addWidget(level, 1);
    bar->addWidget(close);
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(patch, 1);
    layout->addLayout(bar);
    ResizeToTexts(*this, {1100, 760});
}
