// The letter that the user has open in the word processor.
#pragma once

#include "platform/Worker.h"

#include <QJsonArray>

class QTemporaryDir;

// Texts and pictures go where the cursor stands in the letter, one after the other. Nobody waits for it: the
// user is told when something can't go there.
class TLetter
{
public:
    TLetter();

    void AddText(const QString& text);
    // They lie in the folder, which goes when they are in the letter.
    void AddPictures(std::shared_ptr<QTemporaryDir> folder, const QStringList& fileNames);

private:
    struct Job
    {
        QJsonArray items;
        std::shared_ptr<QTemporaryDir> folder;
    };

    TWorker<Job> m_worker;
};
