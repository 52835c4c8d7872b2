// Windows that float over the images and follow the active one.
#pragma once

#include "frame/gui/SingleWindow.h"

#include <QPointer>
#include <QShortcut>
#include <QWidget>

// There is one of each kind; null while it is closed. Form is a TExtForm.
template <class Form> QPointer<Form>& ToolWindow()
{
    static QPointer<Form> form;
    return form;
}

template <class Form> void ShowToolWindow(QWidget& owner)
{
    QPointer<Form>& form = ToolWindow<Form>();
    if (!form) {
        form = new Form(owner.window());
        form->setWindowFlag(Qt::Tool);
        form->setAttribute(Qt::WA_DeleteOnClose);
        QObject::connect(new QShortcut(Qt::Key_Escape, form), &QShortcut::activated, form, &QWidget::close);
        if (!form->testAttribute(Qt::WA_Moved)) {
            form->adjustSize();
            form->move(owner.window()->geometry().center() - form->rect().center());
        }
    }
    ShowFor(owner.window(), *form);
}

// Opens the window, or closes it when it is open there.
template <class Form> void SwitchToolWindow(QWidget& owner)
{
    const QPointer<Form>& form = ToolWindow<Form>();
    if (form && form->isVisible() && !form->isMinimized() && form->parentWidget() == owner.window())
        form->close();
    else
        ShowToolWindow<Form>(owner);
}
