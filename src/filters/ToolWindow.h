// Windows that float over the images and follow the active one.
#pragma once

#include <QPointer>
#include <QShortcut>
#include <QWidget>

// There is one of each kind; it is made when it is first wanted. Form is a TExtForm.
template <class Form> void ShowToolWindow(QWidget& owner)
{
    static QPointer<Form> form;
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
    form->show();
    form->raise();
    form->activateWindow();
}
