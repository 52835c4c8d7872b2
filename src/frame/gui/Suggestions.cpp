/*
 * Shows the completer's entries in a popup and passes the click that closes it on to the widget it
 * was meant for. The box has to be editable, or it has no completer.
 */
#include "frame/gui/Suggestions.h"

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QApplication>
#include <QComboBox>
#include <QCompleter>
#include <QMouseEvent>

namespace {

// The completer keeps the click that closes the suggestions to itself: what the user types next would come
// behind the text.
class ClickThrough : public QObject
{
public:
    ClickThrough(QWidget* suggestions, const QComboBox& list)
        : QObject(suggestions)
        , m_list(list)
    {
    }

    bool eventFilter(QObject* suggestions, QEvent* event) override
    {
        if (event->type() != QEvent::MouseButtonPress || static_cast<QWidget*>(suggestions)->underMouse())
            return false;
        static_cast<QWidget*>(suggestions)->hide();
        const auto& click = static_cast<const QMouseEvent&>(*event);
        QWidget* const meant = QApplication::widgetAt(click.globalPosition().toPoint());
        // Beside all widgets, in another window or with another button, the click only closes the
        // suggestions.
        if (!meant || meant->window() != m_list.window() || click.button() != Qt::LeftButton)
            return true;
        // The widget never gets the press itself, so focus and click are given by hand.
        if (meant->focusPolicy() & Qt::ClickFocus)
            meant->setFocus(Qt::MouseFocusReason);
        if (auto* const button = qobject_cast<QAbstractButton*>(meant))
            button->animateClick();
        return true;
    }

private:
    const QComboBox& m_list;
};

}

void SuggestEntries(QComboBox& list)
{
    list.completer()->setCompletionMode(QCompleter::PopupCompletion);
    QAbstractItemView* const suggestions = list.completer()->popup();
    // Qt asks the filter installed last first, so this one sees the press before the completer's
    // own. The popup owns it.
    suggestions->installEventFilter(new ClickThrough(suggestions, list));
}
