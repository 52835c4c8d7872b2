// The rows of a study browser on the screen, which stay where they are while the user aims at one.
#pragma once

#include <QElapsedTimer>
#include <QTreeView>

class TRowTree : public QTreeView
{
    Q_OBJECT
public:
    explicit TRowTree(QWidget* parent);

    // Whether the user is changing the selection at this moment, by mouse or keyboard.
    bool IsInHand() const { return m_isInHand; }

    // A new search begins. Its first rows come to the top of the list until the user points at one.
    void BeginSearch() { m_isAimed = false; }
    // KeepInPlace is called before rows come, go or change their order, and ReturnToPlace when that is done.
    void KeepInPlace();
    void ReturnToPlace();
    // The rows needn't stay in their places after all.
    void GiveUpPlace() { m_kept.reset(); }

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;

private:
    bool HasJustMoved() const;

    bool m_isInHand = false;
    bool m_isAimed = false; // the user has moved the pointer over the rows since the search began
    struct KeptRow
    {
        QPersistentModelIndex row;
        int top;
    };
    std::optional<KeptRow> m_kept;
    QElapsedTimer m_sinceMoved; // since rows left their places, in a list that is too short to be scrolled
};
