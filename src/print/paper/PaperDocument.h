#pragma once

#include "print/paper/PaperSetup.h"

#include <QPainter>
#include <QPdfWriter>
#include <QTemporaryFile>

#include <stop_token>

// Pages that are drawn for a printer of the operating system. Nothing is printed before Print; a document
// that is given up leaves nothing behind. Only one thread uses a document, whichever it is.
class TPaperDocument
{
public:
    static constexpr int kResolution = 300; // dots an inch

    TPaperDocument(const TPaperSetup& setup, const QString& title);
    ~TPaperDocument();

    // The area that can be printed on. It begins at 0, 0.
    QSize GetPageSize() const { return {m_writer.width(), m_writer.height()}; }
    QPainter& GetPainter() { return m_painter; }
    void NewPage();

    // Hands the pages to the print server and answers the number of the job. Waits for the server.
    int Print(const std::stop_token& stop = {});

private:
    // A file that remembers whether the disk took all of it, which neither the writer nor QFile does.
    class File : public QTemporaryFile
    {
    public:
        using QTemporaryFile::QTemporaryFile;
        bool IsWhole() { return flush() && m_isWhole; }

    protected:
        qint64 writeData(const char* data, qint64 size) override
        {
            const qint64 written = QTemporaryFile::writeData(data, size);
            m_isWhole &= written == size;
            return written;
        }

    private:
        bool m_isWhole = true;
    };

    const TPaperSetup m_setup;
    const QString m_title;
    File m_file;
    QPdfWriter m_writer;
    QPainter m_painter;
    int m_pages = 1;
};

// The size of a page in the pixels of a document.
QSize PrintablePixels(const QPageLayout& layout);
