/*
 * Leads every message and question through Ask, which does its work inside Synchronize and either
 * runs a modal box or takes the answer from the current TMessageAnswers. The public functions
 * choose the icon and buttons and reduce the answer to what their caller needs. The source of test
 * answers and the program's title are globals that all calls share.
 */
#include "foundation/services/Messages.h"

#include "platform/MainThread.h"

#include <QApplication>
#include <QMessageBox>

#include <algorithm>

namespace {

TMessageAnswers* currentAnswers = nullptr;
QString programTitle;

constexpr std::pair<Answer, QMessageBox::StandardButton> kButtons[] = {{Answer::Ok, QMessageBox::Ok},
    {Answer::Yes, QMessageBox::Yes}, {Answer::No, QMessageBox::No}, {Answer::Cancel, QMessageBox::Cancel}};

// Each Answer needs its row in kButtons, as the result of the search is used without a check for
// the end.
QMessageBox::StandardButton ButtonOf(Answer answer)
{
    return std::ranges::find(kButtons, answer, &std::pair<Answer, QMessageBox::StandardButton>::first)
        ->second;
}

Answer AnswerOf(int button)
{
    const auto known = std::ranges::find(kButtons, button, [](const auto& row) { return int(row.second); });
    // A result outside the table counts as Cancel, so an unknown button never passes for consent.
    return known == std::end(kButtons) ? Answer::Cancel : known->first;
}

Answer Ask(const QString& text, const QString& title, QMessageBox::Icon icon,
    QMessageBox::StandardButtons buttons, Answer preselected)
{
    Answer answer = Answer::Cancel;
    Synchronize([&] {
        if (currentAnswers) {
            // Only a plain message has Ok as its single button; that is how Next tells it from a
            // question and leaves the prepared answers untouched.
            answer = currentAnswers->Next(text, buttons != QMessageBox::Ok, preselected);
            return;
        }
        const QString heading = title.isEmpty() ? programTitle : title;
        // The box starts without text, because the format has to be plain before the text arrives;
        // otherwise Qt could take tags in it for markup.
        QMessageBox box(icon, heading, {}, buttons, QApplication::activeWindow());
        box.setTextFormat(Qt::PlainText);
        box.setText(text);
        box.setDefaultButton(ButtonOf(preselected));
        box.setTextInteractionFlags(Qt::TextSelectableByMouse);
        answer = AnswerOf(box.exec());
    });
    return answer;
}

}

void ShowMessage(const QString& text, MessageKind kind, const QString& title)
{
    const auto icon = kind == MessageKind::Error ? QMessageBox::Critical
        : kind == MessageKind::Warning           ? QMessageBox::Warning
                                                 : QMessageBox::Information;
    Ask(text, title, icon, QMessageBox::Ok, Answer::Ok);
}

bool AskYesNo(const QString& question, Answer preselected, const QString& title)
{
    return Ask(question, title, QMessageBox::Question, QMessageBox::Yes | QMessageBox::No, preselected)
        == Answer::Yes;
}

Answer AskYesNoCancel(const QString& question, Answer preselected, const QString& title)
{
    return Ask(question, title, QMessageBox::Question,
        QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel, preselected);
}

bool AskOkCancel(const QString& question, Answer preselected, const QString& title)
{
    return Ask(question, title, QMessageBox::Question, QMessageBox::Ok | QMessageBox::Cancel, preselected)
        == Answer::Ok;
}

void SetMessageTitle(const QString& title)
{
    programTitle = title;
}

// Objects may be nested: each remembers the one before it and puts it back when it goes. They must
// therefore be destroyed in reverse order, as local variables are.
TMessageAnswers::TMessageAnswers(std::initializer_list<Answer> answers)
    : m_answers(answers)
    , m_previous(std::exchange(currentAnswers, this))
{
}

TMessageAnswers::~TMessageAnswers()
{
    currentAnswers = m_previous;
}

Answer TMessageAnswers::Next(const QString& text, bool isQuestion, Answer preselected)
{
    m_texts << text;
    if (!isQuestion || m_answers.empty())
        return preselected;
    const Answer answer = m_answers.front();
    // The last answer stays in the list: with {Yes, No}, three questions get Yes, No and No.
    if (m_answers.size() > 1)
        m_answers.pop_front();
    return answer;
}
