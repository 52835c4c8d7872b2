#include "print/dialogs/PrintAddNewDialog.h"

#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "frame/gui/TitleValidator.h"
#include "frame/gui/WindowSize.h"
#include "frame/pages/Editor.h"
#include "network/services/Echo.h"
#include "platform/Exception.h"
#include "platform/HostName.h"
#include "platform/MainThread.h"
#include "print/PrintTexts.h"
#include "print/film/DicomPrinters.h"

#include <QApplication>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPointer>
#include <QPushButton>
#include <QRegularExpressionValidator>
#include <QSpinBox>
#include <QTimer>

using namespace std::chrono_literals;

namespace {

constexpr auto kTestLimit = 5s;
constexpr QSize kLightSize(16, 16);

// Presets for what most films are printed with. They differ in the number of images.
void AddUsualPresets(TPrintParam& params)
{
    for (const char* format : {"STANDARD\\1,1", "STANDARD\\2,2", "STANDARD\\3,3"}) {
        TPrintPreset preset{.name = QString::fromLatin1(format), .numberOfCopies = 1};
        const std::pair<PrintList, const char*> choices[] = {{PrintList::DisplayFormats, format},
            {PrintList::FilmOrientations, "PORTRAIT"}, {PrintList::FilmSizes, "14INX17IN"},
            {PrintList::MagnificationTypes, "CUBIC"}, {PrintList::BorderDensities, "BLACK"},
            {PrintList::EmptyImageDensities, "BLACK"}, {PrintList::Priorities, "MED"},
            {PrintList::Polarities, "NORMAL"}, {PrintList::Trimmings, "YES"}};
        for (const auto& [list, value] : choices)
            preset[list] = QString::fromLatin1(value);
        params.AddPreset(preset);
    }
}

}

TfrmPrintAddNew::TfrmPrintAddNew(QWidget* parent)
    : QDialog(parent)
    , m_name(new QLineEdit(Text(text::NewPrinter)))
    , m_aeTitle(new QLineEdit(QStringLiteral("AE_TITLE")))
    , m_host(new QLineEdit(QStringLiteral("127.0.0.1")))
    , m_port(new QSpinBox)
    , m_light(new QLabel)
    , m_result(new QLabel)
    , m_test(new QPushButton(Text(text::TestConnection)))
    , m_limit(new QTimer(this))
{
    setWindowTitle(Text(text::AddFilmPrinter));
    // The name of the printer becomes that of a folder.
    static const QRegularExpression kNameCharacters(QStringLiteral(R"([^<>:"/\\|?*]*)"));
    m_name->setValidator(new QRegularExpressionValidator(kNameCharacters, m_name));
    m_name->setMaxLength(64);
    m_aeTitle->setValidator(MakeTitleValidator(m_aeTitle));
    m_port->setRange(1, 65535);
    m_port->setValue(104);
    m_result->setTextFormat(Qt::PlainText);
    m_result->setWordWrap(true);
    m_test->setAutoDefault(false);
    m_limit->setSingleShot(true);
    m_limit->setInterval(kTestLimit);

    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    m_ok = buttons->button(QDialogButtonBox::Ok);
    m_ok->setText(Text(text::OK));
    buttons->button(QDialogButtonBox::Cancel)->setText(Text(text::Cancel));

    auto* test = new QHBoxLayout;
    test->addWidget(m_light);
    test->addWidget(m_result, 1);
    test->addWidget(m_test);
    auto* form = new QFormLayout(this);
    form->addRow(new QLabel(Text(text::PrinterAddress)));
    form->addRow(Text(text::Description), m_name);
    form->addRow(Text(text::AETitle), m_aeTitle);
    form->addRow(Text(text::Host), m_host);
    form->addRow(Text(text::Port), m_port);
    form->addRow(test);
    form->addRow(buttons);

    connect(buttons, &QDialogButtonBox::accepted, this, &TfrmPrintAddNew::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &TfrmPrintAddNew::reject);
    connect(m_test, &QPushButton::clicked, this, &TfrmPrintAddNew::Test);
    connect(m_name, &QLineEdit::textChanged, this, &TfrmPrintAddNew::UpdateButtons);
    for (QLineEdit* field : {m_aeTitle, m_host})
        connect(field, &QLineEdit::textChanged, this, &TfrmPrintAddNew::EndTest);
    connect(m_port, &QSpinBox::valueChanged, this, &TfrmPrintAddNew::EndTest);
    m_limit->callOnTimeout([this] {
        const QString title = GetNode().calledAETitle;
        EndTest();
        ShowResult(Light::Silent, Text(text::PrinterSilent).arg(title));
    });
    EndTest();
    m_name->selectAll();
    ResizeToTexts(*this, {420, 240});
}

QString TfrmPrintAddNew::GetPrinterName() const
{
    return m_name->text().trimmed();
}

void TfrmPrintAddNew::accept()
{
    Guarded([this] {
        const auto printers = GetDicomPrinters();
        TPrintParam params = printers->GetDefaults();
        const DicomNode node = GetNode();
        params.name = GetPrinterName();
        params.aeTitle = node.calledAETitle;
        params.host = node.host;
        params.port = node.port;
        // Hardly two printers have the same media and destinations.
        params.hasMedium = params.hadMedium = false;
        params.Choose(PrintList::FilmDestinations, {});
        AddUsualPresets(params);
        printers->AddPrinter(params);
        QDialog::accept();
    });
}

DicomNode TfrmPrintAddNew::GetNode() const
{
    return {.callingAETitle = DicomserviceConfig().ServerAeTitle,
        .calledAETitle = m_aeTitle->text().trimmed(),
        .host = CleanHostName(m_host->text()),
        .port = static_cast<std::uint16_t>(m_port->value())};
}

void TfrmPrintAddNew::UpdateButtons()
{
    const DicomNode node = GetNode();
    const bool hasAddress = !node.calledAETitle.isEmpty() && !node.host.isEmpty();
    m_test->setEnabled(hasAddress);
    m_ok->setEnabled(hasAddress && GetDicomPrinters()->IsNameFree(GetPrinterName()));
}

void TfrmPrintAddNew::Test()
{
    EndTest();
    m_limit->start();
    m_thread = std::jthread(
        [self = QPointer(this), node = GetNode(), number = m_testNumber](const std::stop_token& stop) {
            Light light = Light::Answers;
            QString text;
            try {
                EchoNode(node, stop);
            } catch (const Exception& error) {
                light = Light::Silent;
                text = error.Message();
            }
            RunInMainThread([=] {
                if (!self || self->m_testNumber != number)
                    return;
                self->m_limit->stop();
                self->ShowResult(light, light == Light::Answers ? Text(text::PrinterAnswers) : text);
                QApplication::beep();
            });
        });
}

void TfrmPrintAddNew::EndTest()
{
    ++m_testNumber;
    m_limit->stop();
    m_thread.request_stop();
    ShowResult(Light::Unknown, {});
    UpdateButtons();
}

void TfrmPrintAddNew::ShowResult(Light light, const QString& text)
{
    constexpr Qt::GlobalColor kColours[] = {Qt::yellow, Qt::darkGreen, Qt::red};
    m_light->setPixmap(ColorIcon(kColours[static_cast<int>(light)], kLightSize).pixmap(kLightSize));
    m_result->setText(text);
}
