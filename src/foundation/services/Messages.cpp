#include "foundation/services/Messages.h"

#include "platform/MainThread.h"

#include <QApplication>
#include <QMessageBox>

#include <algorithm>

namespace {

TMessageAnswers* currentAnswers = nullptr;
QString programTitle;

Answer AnswerOf(int button)
{
    switch (button) {
    case QMessageBox::Ok:
        return Answer::Ok;
    case QMessageBox::Yes:
        return Answer::Yes;
    case QMessageBox::No:
        return Answer::No;
    default:
        return Answer::Cancel;
    }
}

Answer Ask(
    const QString& text, const QString& title, QMessageBox::Icon icon, QMessageBox::StandardButtons buttons)
{
    Answer answer = Answer::Cancel;
    Synchronize([&] {
        if (currentAnswers) {
            answer = currentAnswers->Next(text, buttons != QMessageBox::Ok);
            return;
        }
        const QString heading = title.isEmpty() ? programTitle : title;
        QMessageBox box(icon, heading, {}, buttons, QApplication::activeWindow());
        box.setTextFormat(Qt::PlainText);
        box.setText(text);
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
    Ask(text, title, icon, QMessageBox::Ok);
}

bool AskYesNo(const QString& question, const QString& title)
{
    return Ask(question, title, QMessageBox::Question, QMessageBox::Yes | QMessageBox::No) == Answer::Yes;
}

Answer AskYesNoCancel(const QString& question, const QString& title)
{
    return Ask(
        question, title, QMessageBox::Question, QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel);
}

bool AskOkCancel(const QString& question, const QString& title)
{
    return Ask(question, title, QMessageBox::Question, QMessageBox::Ok | QMessageBox::Cancel) == Answer::Ok;
}

void SetMessageTitle(const QString& title)
{
    programTitle = title;
}

TMessageAnswers::TMessageAnswers(std::initializer_list<Answer> answers)
    : m_answers(answers)
    , m_previous(std::exchange(currentAnswers, this))
{
}

TMessageAnswers::~TMessageAnswers()
{
    currentAnswers = m_previous;
}

Answer TMessageAnswers::Next(const QString& text, bool isQuestion)
{
    m_texts << text;
    if (!isQuestion)
        return Answer::Ok;
    const Answer answer = m_answers.front();
    if (m_answers.size() > 1)
        m_answers.pop_front();
    return answer;
}
