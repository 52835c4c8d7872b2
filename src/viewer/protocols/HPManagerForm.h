#pragma once

#include "foundation/texts/TextNumbers.h"
#include "viewer/protocols/HangableStudies.h"
#include "viewer/protocols/HangingProtocol.h"

#include <QDialog>

class IViewerWindow;
class QListWidget;
class QToolButton;
class QVBoxLayout;

// Captures what a viewer window shows as hanging protocols, edits them and applies their layouts there.
class THPManagerForm : public QDialog
{
    Q_OBJECT
public:
    explicit THPManagerForm(IViewerWindow& window);

    // Shows the dialog of this window, which stays open beside the images.
    static void ShowFor(IViewerWindow& window);
    // Asks for a name and keeps what the window shows as a layout of the protocol that fits it.
    static void QuickCapture(IViewerWindow& window);

private:
    static THPManagerForm* FindFor(IViewerWindow& window); // null when it is closed

    struct Button;
    QListWidget* AddList(QVBoxLayout& column, text::Number title, std::initializer_list<Button> buttons);

    void Refresh();
    void FillLayouts();
    void UpdateButtons();
    const THangingProtocol* GetSelectedProtocol() const;
    const THangingProtocolLayout* GetSelectedLayout() const;
    void SelectProtocol(const QString& fileName);
    void SelectLayout(const QString& section);

    void CaptureProtocol();
    void EditProtocol();
    void DeleteProtocol();
    void LayoutFromScreen();
    void ApplyLayoutToScreen();
    void EditLayout();
    void DeleteLayout();

    IViewerWindow& m_window;
    QListWidget* m_protocols;
    QListWidget* m_layouts;
    std::vector<QToolButton*> m_forProtocol; // need a selected protocol
    std::vector<QToolButton*> m_forLayout;
};
