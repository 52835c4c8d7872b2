// The letter that the user has open in the word processor.
#pragma once

#include "platform/Worker.h"

#include <QJsonArray>

class QTemporaryDir;

// Puts texts and pictures into the letter where its cursor stands, one after the other. The functions return
// at once; the user is told later when something can't go there.
class TLetter
{
public:
    TLetter();

    void AddText(const QString& text);
    // The pictures lie in the folder, which is removed when they are in the letter.
    void AddPictures(std::shared_ptr<QTemporaryDir> folder, const QStringList& fileNames);

private:
    struct Job
    {
        QJsonArray items;
        std::shared_ptr<QTemporaryDir> folder;
    };

    TWorker<Job> m_worker;
};
