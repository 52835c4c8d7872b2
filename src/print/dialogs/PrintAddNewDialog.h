#pragma once

#include <QDialog>

#include <thread>

class QLabel;
class QLineEdit;
class QPushButton;
class QSpinBox;
class QTimer;
struct DicomNode;

// Asks for a new film printer, which the user can test before he adds it.
class TfrmPrintAddNew : public QDialog
{
    Q_OBJECT
public:
    explicit TfrmPrintAddNew(QWidget* parent = nullptr);

    QString GetPrinterName() const;

    // The printer is stored before the dialog closes.
    void accept() override;

private:
    enum class Light
    {
        Unknown,
        Answers,
        Silent
    };

    DicomNode GetNode() const;
    void UpdateButtons();
    void Test();
    void EndTest();
    void ShowResult(Light light, const QString& text);

    QLineEdit* m_name;
    QLineEdit* m_aeTitle;
    QLineEdit* m_host;
    QSpinBox* m_port;
    QLabel* m_light;
    QLabel* m_result;
    QPushButton* m_test;
    QPushButton* m_ok;
    QTimer* m_limit;
    int m_testNumber = 0; // only the answer to the last test counts
    std::jthread m_thread;
};
