/*
 * Adds two labels to the status bar, for the name of the current protocol and of its layout. They
 * stay empty until the layout manager first emits LayoutChanged, and each signal then fills both
 * anew.
 */
#include "viewer/protocols/ProtocolLabels.h"

#include "viewer/protocols/LayoutManager.h"
#include "viewer/protocols/ProtocolTexts.h"

#include <QLabel>
#include <QStatusBar>
#include <QTextDocument>

void AddProtocolLabels(QStatusBar& bar, IViewerWindow& window)
{
    const auto add = [&](const char* name) {
        auto* label = new QLabel(&bar);
        label->setObjectName(QLatin1String(name));
        label->setTextFormat(Qt::PlainText); // descriptions come from received files
        bar.addPermanentWidget(label);
        return label;
    };
    QLabel* const protocol = add("lblActiveProtocol");
    QLabel* const layout = add("lblActiveLayout");
    layout->setContentsMargins(0, 0, 8, 0); // from the edge of the window
    TLayoutManager& manager = TLayoutManager::Of(window);
    // The label as context ends the connection when it is destroyed, so the lambda doesn't reach
    // labels that are gone with their bar.
    QObject::connect(&manager, &TLayoutManager::LayoutChanged, protocol, [&manager, protocol, layout] {
        const auto show = [](QLabel* label, const QString& name, const QString& hint) {
            label->setText(name);
            // Tooltips may take text for markup, so the hint is converted. An empty one is left
            // out, since its conversion wouldn't be empty.
            label->setToolTip(hint.isEmpty() ? QString() : Qt::convertFromPlainText(hint));
        };
        // The manager keeps its names while another patient is shown, so the labels are blanked
        // here.
        const bool isShown = manager.FitsPatient();
        const THangingProtocol* p = isShown ? manager.GetCurrentProtocol() : nullptr;
        const THangingProtocolLayout* l = isShown ? manager.GetCurrentLayout() : nullptr;
        show(protocol, p ? p->name : QString(), p ? GetProtocolHint(*p) : QString());
        show(layout, l ? l->name : QString(), l ? GetLayoutHint(*l) : QString());
    });
}
