/*
 * Edits the tone curve that the active view uses. Drags in the box, the linear button and Reset
 * end in ChangeCurve, which passes the curve to the container, the box and the active window, in
 * that order. ShowView goes the other way, from the view to the box, and sets the number to which
 * the next change applies. Save and Reset move the container's curves to and from the settings
 * file.
 */
#include "filters/curves/LutForm.h"

#include "filters/FiltersTexts.h"
#include "filters/curves/CurveBox.h"
#include "filters/curves/LutContainer.h"
#include "filters/macros/FilterMakroFilter.h"
#include "filters/windowlevel/ActiveWindow.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>

namespace {

// Settings that can't be stored or read leave the curves as they are.
template <class Access> void UseFile(Access access, const char* failure)
{
    try {
        access(*GetLUTContainer());
    } catch (const std::exception& error) {
        LogError(QStringLiteral("LutContainer"), QString::fromUtf8(error.what()));
        ShowMessage(QLatin1String(failure), MessageKind::Error, QStringLiteral("Error"));
    }
}

}

TLutForm::TLutForm(QWidget* parent)
    : TExtForm(parent)
    , m_title(new QLabel(this))
    , m_box(new TCurveBox(this))
{
    setObjectName(QStringLiteral("LutForm"));
    setWindowTitle(QStringLiteral("LUT"));
    auto* buttons = new QHBoxLayout;
    const auto addButton = [&](text::Number text, auto press) {
        auto* button = new QPushButton(Text(text), this);
        connect(button, &QPushButton::clicked, this, [press] { Guarded(press); });
        buttons->addWidget(button);
    };
    addButton(text::LinearCurve, [this] { ChangeCurve({}); });
    addButton(text::Reset, [this] { Reset(); });
    addButton(text::Save, [this] { Save(); });
    addButton(text::OK, [this] { close(); });
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(m_box);
    layout->addWidget(m_title);
    layout->addLayout(buttons);
    connect(m_box, &TCurveBox::CurveChanged, this,
        [this](const ToneCurve& curve) { Guarded([&] { ChangeCurve(curve); }); });
}

void TLutForm::ShowView(const std::shared_ptr<IViewItem>& view)
{
    // Stays in use when no window is found for the view: the form then keeps the number it had
    // last.
    ToneCurve curve = GetLUTContainer()->GetLutPivots(m_number);
    if (const auto setting = FindWindowLevel(view)) {
        WindowLevelValues values = setting->GetValues();
        ShowMakroCurve(*view, values);
        m_number = values.lutNumber;
        curve = values.curve; // the image's own: that in the container may have changed since
    }
    m_box->SetCurve(curve, m_number == 0);
    const QString number = m_number > 0 ? QString::number(m_number) : QString();
    m_title->setText(Text(text::LookUpTable) + QStringLiteral(": ") + number);
}

void TLutForm::ChangeCurve(const ToneCurve& curve)
{
    GetLUTContainer()->SetLutPivots(m_number, curve);
    // Taken back from the container, which ignores changes of curve 0: the box then shows the
    // straight line again.
    m_box->SetCurve(GetLUTContainer()->GetLutPivots(m_number), m_number == 0);
    // ChooseCurve is given just the number, so the container must hold the new curve by now.
    ChangeActiveWindow([this](WindowLevelValues& values) { ChooseCurve(values, m_number); });
}

void TLutForm::Save()
{
    // The curve shown may be the image's own and differ from the container's; what the user sees
    // is what gets saved.
    GetLUTContainer()->SetLutPivots(m_number, m_box->GetCurve());
    UseFile([](TLutContainer& curves) { curves.Save(); }, "Could not save Lut-Parameters!");
}

void TLutForm::Reset()
{
    // Reads all numbered curves, so unsaved changes of the others are lost, too. After a failure
    // the container's curve is still applied to the view.
    UseFile([](TLutContainer& curves) { curves.Load(); }, "Could not load Lut-Parameters!");
    ChangeCurve(GetLUTContainer()->GetLutPivots(m_number));
}
