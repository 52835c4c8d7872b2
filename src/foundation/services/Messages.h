// Messages and questions to the user.
#pragma once

#include <QString>
#include <QStringList>

#include <deque>

enum class MessageKind
{
    Information,
    Warning,
    Error
};

enum class Answer
{
    Ok,
    Yes,
    No,
    Cancel
};

// All of them wait for the user, and may be called from any thread. Everything is shown as plain text.
void ShowMessage(const QString& text, MessageKind kind = MessageKind::Information, const QString& title = {});
// Enter gives the preselected answer. That has to be one by which nothing gets lost, as the key may have been
// meant for the window behind: mostly the answer that leaves everything as it is.
bool AskYesNo(const QString& question, Answer preselected = Answer::No, const QString& title = {});
Answer AskYesNoCancel(
    const QString& question, Answer preselected = Answer::Cancel, const QString& title = {});
bool AskOkCancel(const QString& question, Answer preselected = Answer::Cancel, const QString& title = {});

// The title of all messages that have none of their own: the name under which the user knows the program.
void SetMessageTitle(const QString& title);

// For tests: answers in place of the user as long as it lives. The answers come in turn, and the last again
// and again; a plain message needs none. With an empty list the user only ever presses Enter.
class TMessageAnswers
{
public:
    explicit TMessageAnswers(std::initializer_list<Answer> answers = {Answer::Cancel});
    ~TMessageAnswers();
    TMessageAnswers(const TMessageAnswers&) = delete;
    TMessageAnswers& operator=(const TMessageAnswers&) = delete;

    // What the user would have read.
    const QStringList& Texts() const { return m_texts; }

    // Only for the functions above.
    Answer Next(const QString& text, bool isQuestion, Answer preselected);

private:
    std::deque<Answer> m_answers;
    QStringList m_texts;
    TMessageAnswers* m_previous;
};
