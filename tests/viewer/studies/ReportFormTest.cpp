/*
 * Prints a report to PDF and compares the text taken back out of it with what the form shows, then
 * drives the print dialog against a print server set up for the test. The first test builds its
 * report in memory and needs Python and pdftotext at run time. The second clicks a button that
 * opens a modal dialog, so a timer has to accept the dialog while the click is still going on.
 */
#include "viewer/studies/ReportForm.h"

#include "data/items/DicomItems.h"
#include "foundation/services/Messages.h"
#include "print/TestPrintServer.h"
#include "support/TestFiles.h"

#include "platform/Exception.h"
#include "support/FullDisk.h"

#include <QApplication>
#include <QPrintDialog>
#include <QPrinter>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTextBrowser>
#include <QTimer>

#include <csignal>
#include <gtest/gtest.h>

// "pdftotext" comes with the package poppler-utils.
TEST(ReportForm, PrintsWhatItShows)
{
    auto object = std::make_unique<TDicomObject>();
    TDataset& data = object->Data();
    data.SetString(tag::PatientName, "Roe^Jane");
    data.SetString(tag::ValueType, "CONTAINER");
    for (int i = 0; i < 200; ++i) {
        TDataset& item = data.MakeSequence(tag::ContentSequence).Add();
        item.SetString(tag::ValueType, "TEXT");
        item.SetString(tag::TextValue, QString::fromUtf8("Knöchel %1 ≤ 3 mm²").arg(i));
    }
    TDicomDataSetObject report(std::move(object), {});
    TReportForm form;
    form.SetReport(report);
    EXPECT_EQ(form.windowTitle(), "Roe, Jane");

    const QTemporaryDir folder;
    const QString file = folder.filePath("report.pdf");
    {
        QPrinter printer;
        printer.setOutputFormat(QPrinter::PdfFormat);
        printer.setOutputFileName(file);
        form.PrintTo(printer);
        // The second print fails under this limit, and the pages of the first must outlive it: the
        // text is read from the same file below.
        const FullDisk disk(5000);
        EXPECT_THROW(form.PrintTo(printer), EInOutError);
    }
    const auto simplify = [](const QString& text) { // some letters are joined in print
        // KC splits a joined letter such as ﬁ into f and i but also turns mm² into mm2, so both
        // texts have to pass through here. simplified() makes one line again of a line that was
        // wrapped in print.
        return text.normalized(QString::NormalizationForm_KC).simplified();
    };
    const QString printed = simplify(QString::fromUtf8(RunPython(R"(
import subprocess, sys
sys.stdout.buffer.write(subprocess.check_output(['pdftotext', sys.argv[1], '-'])))",
        {file})));
    const QStringList lines = form.findChild<QTextBrowser*>()->toPlainText().split('\n', Qt::SkipEmptyParts);
    ASSERT_GT(lines.size(), 200);
    for (const QString& line : lines)
        EXPECT_TRUE(printed.contains(simplify(line))) << line.toStdString();
}

// Qt keeps quiet about it.
TEST(ReportForm, SaysWhenTheServerRefusesThePages)
{
    const TestPrintServer server;
    TReportForm form;
    // The accepted job comes first because nothing here lets the queue take jobs again.
    for (const bool isPrinted : {true, false}) {
        QTimer confirm;
        confirm.callOnTimeout([isPrinted] {
            if (auto* dialog = qobject_cast<QPrintDialog*>(QApplication::activeModalWidget())) {
                if (!isPrinted)
                    TestPrintServer::Run("cupsreject", {"Paper"});
                dialog->accept();
            }
        });
        confirm.start(20);
        const TMessageAnswers answers{Answer::No};
        form.findChildren<QPushButton*>().front()->click();
        EXPECT_EQ(answers.Texts().isEmpty(), isPrinted) << answers.Texts().join(' ').toStdString();
    }
}
