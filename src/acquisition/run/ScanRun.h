// One scan: the maker's program from its start until it ends or has done its job.
#pragma once

#include "acquisition/drivers/ScannerDriver.h"

#include <QElapsedTimer>
#include <QProcess>
#include <QTimer>

class TScanRun : public QObject
{
    Q_OBJECT
public:
    TScanRun(const ScannerDriver& driver, const ScanOrder& order);
    ~TScanRun() override;

    void Start();
    // Ends the program. Images that it has left by then aren't fetched.
    void Cancel();

    const ScannerDriver& GetDriver() const { return m_driver; }
    const ScanOrder& GetOrder() const { return m_order; }
    // Done or Failed was told, or it was cancelled.
    bool IsOver() const { return m_isOver; }
    // A program that stays open goes on with the next patient.
    void TurnTo(const ScanOrder& order)
    {
        m_order = order;
        m_isReleased = false;
    }
    // It stays open without one: the study of the order is closed, and what comes now may be anybody's.
    void Release() { m_isReleased = true; }
    bool IsReleased() const { return m_isReleased; }
    // What the program said last before it ended, for the user.
    QString GetLastWords() const;

Q_SIGNALS:
    // Once for each run, but not from Start itself. The program may stay open.
    void Done();
    void Failed(const QString& text); // in place of Done: there was no program to start
    void Delayed();                   // the program should have done its job by now

private:
    ScannerCall MakeCall() const;
    void StartProgram(const ScannerCall& call);
    void LookForJob();
    void TakeBackJob();
    void End();

    const ScannerDriver& m_driver;
    ScanOrder m_order;
    ScannerCall m_call;
    QProcess* m_program = nullptr;
    QTimer m_jobTimer; // looks whether the job was taken away
    QElapsedTimer m_jobTime;
    QByteArray m_words;
    bool m_isOver = false;
    bool m_isReleased = false;
};
