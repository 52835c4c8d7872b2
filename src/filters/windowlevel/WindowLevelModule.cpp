#include "filters/windowlevel/WindowLevelModule.h"

#include "filters/windowlevel/WindowLevelFilter.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"

#include <QCheckBox>
#include <QDoubleSpinBox>
#include <QFormLayout>
#include <QLabel>
#include <QSignalBlocker>

namespace {

constexpr double kLargest = 1e7;

std::shared_ptr<TWindowLevelFS> SettingOf(const std::shared_ptr<IViewItem>& view)
{
    return view ? std::dynamic_pointer_cast<TWindowLevelFS>(view->FindFilterSetting(filterid::WindowLevel))
                : nullptr;
}

// Writes whole numbers as such.
class ValueBox : public QDoubleSpinBox
{
public:
    using QDoubleSpinBox::QDoubleSpinBox;

    QString textFromValue(double value) const override
    {
        QString text = QDoubleSpinBox::textFromValue(value);
        if (decimals() > 0) {
            while (text.endsWith('0'))
                text.chop(1);
            if (!text.back().isDigit())
                text.chop(1);
        }
        return text;
    }
};

QDoubleSpinBox* MakeValueBox(double least, QWidget* parent)
{
    auto* box = new ValueBox(parent);
    box->setRange(least, kLargest);
    box->setKeyboardTracking(false); // a number counts when it is complete
    box->setAccelerated(true);
    return box;
}

void ShowValue(QDoubleSpinBox& box, double value, double precision)
{
    const QSignalBlocker blocker(box);
    box.setDecimals(RoundHalfUp(-std::log10(precision)) + 1); // headers also ask for halves
    box.setSingleStep(std::min(10 * precision, 1.0));
    if (!box.hasFocus() || box.value() != value)
        box.setValue(value);
}

}

TWindowLevelModule::TWindowLevelModule(QWidget* parent)
    : TExtForm(parent)
    , m_range(new QLabel(this))
    , m_window(MakeValueBox(1, this))
    , m_level(MakeValueBox(-kLargest, this))
    , m_inverse(new QCheckBox(QStringLiteral("#1236"), this))
{
    setObjectName(QStringLiteral("WindowLevelModule"));
    auto* layout = new QFormLayout(this);
    layout->addRow(new QLabel(QStringLiteral("#50452"), this), m_range);
    layout->addRow(new QLabel(QStringLiteral("#1228"), this), m_window);
    layout->addRow(new QLabel(QStringLiteral("#1226"), this), m_level);
    layout->addRow(m_inverse);
    TranslateWindow(*this);

    connect(m_window, &QDoubleSpinBox::valueChanged, this,
        [this](double value) { ChangeValues([&](WindowLevelValues& v) { v.window = value; }); });
    connect(m_level, &QDoubleSpinBox::valueChanged, this,
        [this](double value) { ChangeValues([&](WindowLevelValues& v) { v.level = value; }); });
    connect(m_inverse, &QCheckBox::toggled, this,
        [this](bool inverse) { ChangeValues([&](WindowLevelValues& v) { v.inverse = inverse; }); });
}

template <class Change> void TWindowLevelModule::ChangeValues(Change change)
{
    Guarded([&] {
        if (const auto view = GetGUIManager()->GetActiveViewItem(); SettingOf(view))
            ReplaceSetting<TWindowLevelFS>(*GetWindowLevelFilter(), *view, SettingScope::Chosen, change);
    });
}

void TWindowLevelModule::ShowView(const std::shared_ptr<IViewItem>& view)
{
    const auto setting = SettingOf(view);
    setEnabled(setting != nullptr);
    const WindowLevelValues values = setting ? setting->GetValues() : WindowLevelValues{};
    m_range->setText(
        setting ? QStringLiteral("%1 \u2026 %2").arg(values.rangeLow).arg(values.rangeHigh) : QString());
    const auto image = setting ? view->GetImageItem() : nullptr;
    const double precision =
        (image ? image->GetFrameFacts(view->GetFrameIndex()).rescale : Rescale()).Precision();
    m_window->setMinimum(precision);
    ShowValue(*m_window, values.window, precision);
    ShowValue(*m_level, values.level, precision);
    const QSignalBlocker blocker(m_inverse);
    m_inverse->setChecked(values.inverse);
}

Panel WindowLevelPanel()
{
    return {.guid = "{BBDEDCA3-62F8-42B6-A304-1AEF28CC6F98}",
        .name = "WindowLevel",
        .title = 1441,
        .icon = "contrast",
        .make = [](QWidget* parent) { return new TWindowLevelModule(parent); }};
}
