#include "print/dialogs/DisplayFormatList.h"

#include "foundation/texts/Texts.h"
#include "print/PrintTexts.h"
#include "print/dialogs/DisplayFormatPicture.h"

#include <QGridLayout>
#include <QLineEdit>
#include <QListWidget>
#include <QPainter>
#include <QPushButton>
#include <QShortcut>

namespace {

class TFormatPicture : public QWidget
{
public:
    explicit TFormatPicture(const QLineEdit& format)
        : m_format(format)
    {
        setMinimumSize(180, 220);
    }

protected:
    void paintEvent(QPaintEvent*) override
    {
        QPainter painter(this);
        DrawDisplayFormat(painter, rect(), palette().color(QPalette::Highlight),
            palette().color(QPalette::Window), 1, m_format.text());
    }

private:
    const QLineEdit& m_format;
};

}

TDisplayFormatList::TDisplayFormatList(TPrintParam& params)
    : m_params(params)
    , m_list(new QListWidget)
    , m_format(new QLineEdit)
    , m_add(new QPushButton(Text(text::PrintAdd)))
    , m_delete(new QPushButton(Text(text::PrintDelete)))
    , m_picture(new TFormatPicture(*m_format))
{
    m_format->setToolTip(Text(text::DisplayFormatHint));
    m_add->setAutoDefault(false);
    m_delete->setAutoDefault(false);
    m_list->addItems(m_params[PrintList::DisplayFormats].allowed);

    connect(m_list, &QListWidget::itemSelectionChanged, this, [this] {
        if (const auto selected = m_list->selectedItems(); !selected.isEmpty())
            m_format->setText(selected.first()->text());
        Update();
    });
    connect(m_format, &QLineEdit::textEdited, this, [this] { m_list->clearSelection(); });
    connect(m_format, &QLineEdit::textChanged, this, &TDisplayFormatList::Update);
    connect(m_add, &QPushButton::clicked, this, &TDisplayFormatList::Add);
    connect(m_delete, &QPushButton::clicked, this, &TDisplayFormatList::Delete);
    // Enter adds the format and doesn't close the dialog.
    for (const auto key : {Qt::Key_Return, Qt::Key_Enter})
        connect(new QShortcut(key, m_format, nullptr, nullptr, Qt::WidgetShortcut), &QShortcut::activated,
            m_add, &QPushButton::click);

    auto* grid = new QGridLayout(this);
    grid->setContentsMargins({});
    grid->addWidget(m_list, 0, 0, 1, 2);
    grid->addWidget(m_delete, 0, 2, Qt::AlignTop);
    grid->addWidget(m_format, 1, 0, 1, 2);
    grid->addWidget(m_add, 1, 2);
    grid->addWidget(m_picture, 0, 3, 2, 1);
    grid->setColumnStretch(0, 1);
    grid->setColumnStretch(3, 1);
    m_list->setCurrentRow(0);
    Update();
}

void TDisplayFormatList::Add()
{
    const QString format = ParseDisplayFormat(m_format->text()).ToText();
    m_params.Allow(PrintList::DisplayFormats, format, true);
    m_list->addItem(format);
    m_list->setCurrentRow(m_list->count() - 1);
}

void TDisplayFormatList::Delete()
{
    const int row = m_list->currentRow();
    m_params.Allow(PrintList::DisplayFormats, m_list->item(row)->text(), false);
    delete m_list->takeItem(row);
    m_list->setCurrentRow(std::min(row, m_list->count() - 1));
    Update();
}

void TDisplayFormatList::Update()
{
    const QString text = m_format->text().trimmed();
    m_add->setEnabled(!text.isEmpty() && CountDisplayFormatCells(text) > 0
        && !m_params[PrintList::DisplayFormats].allowed.contains(ParseDisplayFormat(text).ToText()));
    m_delete->setEnabled(!m_list->selectedItems().isEmpty());
    m_picture->update();
}
