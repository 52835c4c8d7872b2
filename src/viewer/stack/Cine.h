// Plays the images of a series area like a film.
#pragma once

#include <QElapsedTimer>
#include <QTimer>

#include <deque>

class TSeriesArea;

// Plays the frames of a film in any tile, or a series that fills its area. It doesn't skip images: where they
// can't be decoded in time it plays more slowly. Main thread only.
class TCine
{
public:
    static constexpr int kFastest = 60; // images a second
    static constexpr int kUsual = 25;

    explicit TCine(TSeriesArea& area);

    bool CanPlay() const;
    void StartCine();
    void StopCine();
    bool IsPlaying() const { return m_isPlaying; }

    int GetFrameRate() const { return m_frameRate; }
    void SetFrameRate(int imagesPerSecond); // within 1 and the fastest
    // The rate that the user really saw during the last two seconds; 0 when nothing plays.
    int GetMeasuredFrameRate() const;

private:
    void SetPlaying(bool isPlaying);
    void Step();
    bool IsNextReady();

    TSeriesArea& m_area;
    QTimer m_timer;
    bool m_isPlaying = false;
    int m_frameRate = kUsual;
    QElapsedTimer m_clock;
    double m_due = 0;           // the next step, in milliseconds
    std::deque<qint64> m_steps; // when the latest steps were, in milliseconds
    qint64 m_lastShown = 0;     // when the rate was shown
};
