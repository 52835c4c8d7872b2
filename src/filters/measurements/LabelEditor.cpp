/*
 * Lets the user type over an image and hands the trimmed text to a callback, at most once. Keys,
 * loss of focus, a change of image and EndAll all lead to End, which takes the callback away
 * before it does anything else. The destructor delivers the text if End has not run.
 */
#include "filters/measurements/LabelEditor.h"

#include "filters/measurements/GraphicPainter.h"
#include "foundation/services/Guarded.h"

#include <QApplication>
#include <QKeyEvent>

TLabelEditor::TLabelEditor(
    IViewPort& viewPort, QPointF middle, const QString& text, std::function<void(const QString&)> accept)
    : QLineEdit(text, viewPort.GetWidget())
    , m_viewPort(viewPort)
    , m_view(viewPort.GetViewItem())
    , m_frame(viewPort.GetViewItem()->GetFrameIndex())
    , m_middle(middle)
    , m_accept(std::move(accept))
{
    setFont(GraphicFont(DrawingStyle(*viewPort.GetViewItem())));
    connect(this, &QLineEdit::textChanged, this, &TLabelEditor::FitText);
    QApplication::instance()->installEventFilter(this);
    FitText();
    selectAll();
    show();
    setFocus();
}

TLabelEditor::~TLabelEditor()
{
    if (m_accept)
        Guarded([&] { m_accept(text().trimmed()); });
}

void TLabelEditor::EndAll()
{
    // End only schedules the deletion, so no editor vanishes during the loop; those that have
    // already ended ignore the call.
    for (QWidget* widget : QApplication::allWidgets())
        if (auto* editor = dynamic_cast<TLabelEditor*>(widget))
            editor->End(true);
}

void TLabelEditor::FitText()
{
    constexpr int kCovered = 6; // pixels more, to cover the frame of the label underneath
    const QWidget& tile = *parentWidget();
    const int width = fontMetrics().horizontalAdvance(text() + QStringLiteral("XXXX"));
    resize(std::clamp(width, 60, std::max(60, tile.width())), sizeHint().height() + kCovered);
    QRect place = rect();
    place.moveCenter(m_middle.toPoint());
    // Keeps the editor inside the tile. In a tile of 400 pixels, a width of 100 around 390 would
    // start at 340 and is moved to 300. Text wider than the tile starts at 0.
    place.moveLeft(std::clamp(place.left(), 0, std::max(0, tile.width() - width)));
    place.moveTop(std::clamp(place.top(), 0, std::max(0, tile.height() - height())));
    move(place.topLeft());
}

// The tile below must not see the keys: they are those of the text.
void TLabelEditor::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_Escape)
        End(false);
    else if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
        End(true);
    else
        QLineEdit::keyPressEvent(event);
    event->accept();
}

void TLabelEditor::focusOutEvent(QFocusEvent* event)
{
    QLineEdit::focusOutEvent(event);
    // A context menu or a change to another window takes the focus only for a while, so writing
    // goes on.
    if (event->reason() != Qt::PopupFocusReason && event->reason() != Qt::ActiveWindowFocusReason)
        End(true);
}

bool TLabelEditor::eventFilter(QObject* watched, QEvent* event)
{
    // Scrolling would take the focus to an image, and the next letters would be commands.
    if (event->type() == QEvent::Wheel)
        return hasFocus();
    const auto isOldView = [this] {
        const auto view = m_viewPort.GetViewItem();
        return view != m_view.lock() || !view || view->GetFrameIndex() != m_frame;
    };
    // A new image or frame is noticed when the tile is painted. End is queued because it must not
    // change focus and widgets in the middle of painting; repeated calls do no harm.
    if (watched == parentWidget() && event->type() == QEvent::Paint && isOldView())
        QMetaObject::invokeMethod(
            this, [this] { End(true); }, Qt::QueuedConnection);
    return false;
}

void TLabelEditor::End(bool isAccepted)
{
    // Emptied first, since SetFocus below leads through focusOutEvent back into End. That inner
    // call would otherwise accept the text even after Esc.
    const auto accept = std::exchange(m_accept, nullptr);
    if (!accept)
        return;
    if (hasFocus())
        m_viewPort.SetFocus(); // hiding the editor would give the focus to another tile
    hide();
    // End runs inside the editor's own event handlers, so the object must outlive them; the text
    // is also still needed below.
    deleteLater();
    if (isAccepted)
        Guarded([&] { accept(text().trimmed()); });
}
