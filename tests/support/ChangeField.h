/*
 * Gives a form field another value through clicks, steps or keys, and tells whether it could.
 */
#pragma once

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QSpinBox>
#include <QTest>

// What a user does to a field. False for what has no other value.
inline bool ChangeField(QWidget* field)
{
    if (!field->isEnabled())
        return false;
    if (auto* box = qobject_cast<QCheckBox*>(field))
        return box->click(), true;
    // At the maximum no step up is left.
    if (auto* box = qobject_cast<QSpinBox*>(field))
        return box->value() < box->maximum() ? box->stepUp() : box->stepDown(), true;
    if (auto* box = qobject_cast<QComboBox*>(field); box && box->count() > 1) {
        QTest::keyClick(box, box->currentIndex() > 0 ? Qt::Key_Up : Qt::Key_Down);
        return true;
    }
    // The line inside a spin box is refused, as it belongs to that box.
    if (auto* line = qobject_cast<QLineEdit*>(field);
        line && !qobject_cast<QAbstractSpinBox*>(line->parent())) {
        // Drops a selection, which typing would replace, so "12" becomes "127".
        line->end(false);
        QTest::keyClicks(line, "7");
        QTest::keyClick(line, Qt::Key_Return);
        return true;
    }
    return false;
}
