/*
 * Collects drawn pages in a temporary PDF and hands that file to the print server. Print ends the
 * painter, so all drawing and NewPage calls come before it.
 */
#include "print/paper/PaperDocument.h"

#include "platform/Exception.h"
#include "platform/TempFile.h"
#include "print/paper/PrintServer.h"

TPaperDocument::TPaperDocument(const TPaperSetup& setup, const QString& title)
    : m_setup(setup)
    , m_title(title)
    , m_file(GetTempPath() + QStringLiteral("PrintXXXXXX.pdf"))
    , m_writer(&m_file)
{
    // Layout and resolution are set before the painter begins, because beginning opens the first
    // page with them.
    m_writer.setPageLayout(setup.layout);
    m_writer.setResolution(kResolution);
    m_writer.setTitle(title);
    if (!m_file.open() || !m_painter.begin(&m_writer))
        throw EInOutError(QStringLiteral("The pages can't be kept: %1").arg(m_file.errorString()));
    m_painter.setRenderHint(QPainter::LosslessImageRendering);
}

TPaperDocument::~TPaperDocument() = default;

void TPaperDocument::NewPage()
{
    m_writer.newPage();
    // The count starts at 1 for the page that the constructor opened.
    ++m_pages;
}

int TPaperDocument::Print(const std::stop_token& stop)
{
    // Ending the painter writes the rest of the PDF, so IsWhole can judge the file only after it.
    m_painter.end();
    if (!m_file.IsWhole())
        throw EInOutError(QStringLiteral("The pages can't be kept: %1").arg(m_file.errorString()));
    return TPrintServer(stop).Print(m_file.fileName(), m_title, m_pages, m_setup);
}

QSize PrintablePixels(const QPageLayout& layout)
{
    return layout.paintRectPixels(TPaperDocument::kResolution).size();
}
