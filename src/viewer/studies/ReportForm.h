// The window in which structured reports are read.
#pragma once

#include <QDialog>

#include <functional>
#include <memory>

class IDataItem;
class QPrinter;
class QTextBrowser;

// There is one window: another report takes the place of the former. Without an owner it belongs to the
// window in which the user works.
void ShowReport(IDataItem& report, QWidget* owner = nullptr);

class TReportForm : public QDialog
{
public:
    explicit TReportForm(QWidget* parent = nullptr);
    ~TReportForm() override;

    void SetReport(IDataItem& report);
    void PrintTo(QPrinter& printer) const;

private:
    // The function answers whether pages were printed.
    void UsePrinter(const std::function<bool(QPrinter&)>& use);
    void Print();
    void Preview();
    void SetUpPage();

    QTextBrowser* m_browser;
    QString m_page;
    std::unique_ptr<QPrinter> m_printer; // keeps its settings as long as the window lives
};
