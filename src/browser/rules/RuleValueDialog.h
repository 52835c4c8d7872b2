#pragma once

#include "foundation/texts/TextNumbers.h"
#include "routing/rules/Action.h"
#include "routing/rules/Constraint.h"

#include <QDialog>

class QVBoxLayout;

// Asks for one value of a routing rule. What is stored is shown, in red when it doesn't exist any more, and
// what nobody touches stays as it is.
class TRuleValueDialog : public QDialog
{
    Q_OBJECT
public:
    // The functions answer false when the user cancelled.
    static bool EditJoin(bool& isOr, QWidget* parent);
    static bool EditCondition(Condition& condition, ParameterType type, QWidget* parent);
    static bool EditAction(RoutingAction& action, ParameterType type, QWidget* parent);

private:
    TRuleValueDialog(text::Number title, QWidget* parent);

    void SetContent(QWidget* content);
    // The OK button is off while that is false; asked again after Check.
    void SetCondition(std::function<bool()> isComplete);
    void Check();
    bool Execute();

    static bool EditTag(DicomTag& tag, QWidget* parent);
    static bool EditText(QString& text, text::Number title, QWidget* parent);
    static bool EditAddress(RoutingAction& action, QWidget* parent);
    static bool EditTime(RoutingAction& action, QWidget* parent);
    static bool EditFolder(RoutingAction& action, QWidget* parent);
    static bool EditDatabase(RoutingAction& action, QWidget* parent);

    QVBoxLayout* const m_layout;
    QPushButton* m_ok = nullptr;
    std::function<bool()> m_isComplete;
};
