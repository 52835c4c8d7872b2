#include "print/dialogs/PrintConfigDialog.h"

#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/WindowSize.h"
#include "platform/HostName.h"
#include "platform/ValueText.h"
#include "print/PrintTexts.h"
#include "print/dialogs/DisplayFormatList.h"
#include "print/dialogs/PresetDialogs.h"
#include "print/parameters/Placeholders.h"

#include <QComboBox>
#include <QDialogButtonBox>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QPushButton>
#include <QSignalBlocker>
#include <QTabWidget>
#include <QToolButton>
#include <QVBoxLayout>

namespace {

constexpr int kLongestTitle = 16;
constexpr int kMostCopies = 100;
constexpr ConfigRange<int> kDensities = {20, 450};
constexpr ConfigRange<int> kSmallestDensities = {0, 450};

// The page that was shown last, by PrinterKind.
int lastPages[2] = {};

QGroupBox* MakeBox(text::Number title, QLayout* content)
{
    auto* box = new QGroupBox(Text(title));
    box->setLayout(content);
    return box;
}

// Adds a button that offers the placeholders for values of the images.
QWidget* WithPlaceholders(QWidget* editor)
{
    auto* line = static_cast<QLineEdit*>(editor);
    auto* menu = new QMenu(line);
    for (const Placeholder& placeholder : GetPlaceholders())
        menu->addAction(QString::fromLatin1(placeholder.name), line, [line, placeholder] {
            line->insert(QString::fromLatin1(placeholder.code));
            line->setFocus();
        });
    auto* button = new QToolButton;
    button->setText(Text(text::InsertValue));
    button->setToolTip(Text(text::InsertValueHint));
    button->setMenu(menu);
    button->setPopupMode(QToolButton::InstantPopup);

    auto* both = new QWidget;
    auto* layout = new QHBoxLayout(both);
    layout->setContentsMargins({});
    layout->addWidget(line);
    layout->addWidget(button);
    return both;
}

QString MeasureText(double value, FilmUnit unit)
{
    QLocale locale;
    locale.setNumberOptions(QLocale::OmitGroupSeparator);
    return unit == FilmUnit::Pixel ? locale.toString(qRound(value)) : locale.toString(value, 'g', 4);
}

}

TfrmPrintConfig::TfrmPrintConfig(PrinterKind kind, const TPrintParam& params, Store store, QWidget* parent)
    : QDialog(parent)
    , m_params(params)
    , m_store(std::move(store))
    , m_pages(new QTabWidget)
{
    setWindowTitle(Text(text::SettingsCommand) + QStringLiteral(" - ") + params.name);
    const bool isFilm = kind == PrinterKind::Film;
    if (isFilm) {
        AddPage(text::PrinterConnection, text::PrinterReached, MakeConnection());
        AddPage(text::FilmSizes, text::FilmSizesHeading, MakeFilmSizes());
    }
    AddPage(text::DisplayFormats, text::DisplayFormatsHeading, MakeDisplayFormats());
    AddPage(text::FilmBox, text::None, MakeFilmBox());
    if (isFilm) {
        auto* destinations = new QVBoxLayout;
        destinations->addWidget(MakeGroup(PrintList::FilmDestinations, 3));
        AddPage(text::FilmDestinations, text::DestinationsHeading, destinations);
        AddPage(text::Annotations, text::None, MakeAnnotations());
        AddPage(text::PrintSOPClasses, text::None, MakeServices());
    }
    int& lastPage = lastPages[static_cast<int>(kind)];
    m_pages->setCurrentIndex(lastPage);
    connect(m_pages, &QTabWidget::currentChanged, this, [&lastPage](int page) { lastPage = page; });

    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    buttons->button(QDialogButtonBox::Ok)->setText(Text(text::OK));
    buttons->button(QDialogButtonBox::Cancel)->setText(Text(text::Cancel));
    connect(buttons, &QDialogButtonBox::accepted, this, &TfrmPrintConfig::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &TfrmPrintConfig::reject);

    auto* layout = new QVBoxLayout(this);
    layout->addWidget(m_pages);
    layout->addWidget(buttons);
    ShowValues();
    ResizeToTexts(*this, {680, 500});
}

void TfrmPrintConfig::accept()
{
    Guarded([this] {
        for (const Editor& editor : m_editors)
            if (editor.store)
                editor.store();
        for (QString& text : m_params.annotationBoxes)
            text = text.trimmed();
        m_store(m_params);
        QDialog::accept();
    });
}

void TfrmPrintConfig::AddPage(text::Number title, text::Number heading, QLayout* content)
{
    auto* page = new QWidget;
    auto* layout = new QVBoxLayout(page);
    layout->setContentsMargins(16, 16, 16, 16);
    layout->setSpacing(12);
    if (heading != text::None)
        layout->addWidget(new QLabel(Text(heading)));
    layout->addLayout(content, 1);
    m_pages->addTab(page, Text(title));
}

QLayout* TfrmPrintConfig::MakeConnection()
{
    auto* grid = new QGridLayout;
    grid->setColumnStretch(2, 1);
    AddField(*grid, text::Description, MakeNote([this] { return m_params.name; }));
    // An empty text leaves the value as it was.
    const auto required = [this](QString TPrintParam::*value, QString (*clean)(const QString&)) {
        return Binding<QString>{[this, value] { return m_params.*value; },
            [this, value, clean](const QString& text) {
                if (!clean(text).isEmpty())
                    m_params.*value = clean(text);
            }};
    };
    AddField(*grid, text::AETitle,
        MakeEditor(required(&TPrintParam::aeTitle, Trimmed),
            {.kind = TextKind::AETitle, .maxLength = kLongestTitle}));
    AddField(*grid, text::Host, MakeEditor(required(&TPrintParam::host, CleanHostName), {}));
    AddField(*grid, text::Port, MakeEditor(BindingOf(&TPrintParam::port), {.range = Clamp(1, 65535)}));
    grid->setRowStretch(grid->rowCount(), 1);
    return grid;
}

QLayout* TfrmPrintConfig::MakeFilmSizes()
{
    m_filmSizes = new QListWidget;
    for (const QString& id : TFilmSizeID::AllIDs())
        m_filmSizes->addItem(id);
    Add({m_filmSizes, [this] {
             const QSignalBlocker blocker(m_filmSizes);
             for (int i = 0; i < m_filmSizes->count(); ++i) {
                 QListWidgetItem* item = m_filmSizes->item(i);
                 const bool isThere = m_params[PrintList::FilmSizes].allowed.contains(item->text());
                 item->setCheckState(isThere ? Qt::Checked : Qt::Unchecked);
             }
         }});
    m_sizeFields = MakeSizeFields();
    m_filmSizes->setCurrentRow(0);
    connect(m_filmSizes, &QListWidget::currentRowChanged, this, &TfrmPrintConfig::ShowValues);
    connect(m_filmSizes, &QListWidget::itemChanged, this, [this](const QListWidgetItem* item) {
        m_params.Allow(PrintList::FilmSizes, item->text(), item->checkState() == Qt::Checked);
        ShowValues();
    });

    auto* layout = new QHBoxLayout;
    layout->addWidget(m_filmSizes);
    layout->addWidget(m_sizeFields, 1);
    return layout;
}

QWidget* TfrmPrintConfig::MakeSizeFields()
{
    const auto unit = Binding<FilmUnit>{[this] { return m_unit; },
        [this](FilmUnit chosen) {
            m_unit = chosen;
            ShowValues();
        }};
    auto* grid = new QGridLayout;
    grid->setColumnStretch(2, 1);
    AddField(*grid, text::LengthUnit,
        MakeChoice<FilmUnit>(unit,
            {.choices = {{QStringLiteral("Millimeter"), FilmUnit::Millimeter},
                 {QStringLiteral("Centimeter"), FilmUnit::Centimeter},
                 {QStringLiteral("Inch"), FilmUnit::Inch}, {QStringLiteral("Pixel"), FilmUnit::Pixel}}}));
    constexpr int kLongest = 8;
    AddField(*grid, text::Height,
        MakeEditor(MeasureBinding(&TFilmSizeID::GetHeight,
                       [this](const TFilmSizeID& size, double height) {
                           SetMeasures(height, size.GetWidth(m_unit), size.resolution);
                       }),
            {.maxLength = kLongest}));
    AddField(*grid, text::Width,
        MakeEditor(MeasureBinding(&TFilmSizeID::GetWidth,
                       [this](const TFilmSizeID& size, double width) {
                           SetMeasures(size.GetHeight(m_unit), width, size.resolution);
                       }),
            {.maxLength = kLongest}));
    AddField(*grid, text::Resolution,
        MakeEditor(Binding<int>{[this] { return GetSelectedSize().value_or(TFilmSizeID()).resolution; },
                       [this](int resolution) {
                           if (const auto size = GetSelectedSize())
                               SetMeasures(size->GetHeight(m_unit), size->GetWidth(m_unit), resolution);
                       }},
            {.range = Clamp(1, 1200), .unit = QStringLiteral("dpi")}));
    for (const QString& medium : TFilmSizeID::MediumTypes()) {
        const Binding<bool> binding{[this, medium] {
                                        const auto size = GetSelectedSize();
                                        return size && size->media.contains(medium);
                                    },
            [this, medium](bool isAllowed) {
                if (auto size = GetSelectedSize()) {
                    size->AllowMedium(medium, isAllowed);
                    m_params.SetFilmSize(*size);
                }
            }};
        grid->addWidget(Add(MakeCheckBox(medium, binding)), grid->rowCount(), 0, 1, 3);
    }
    grid->setRowStretch(grid->rowCount(), 1);
    return MakeBox(text::MeasuresHeading, grid);
}

QLayout* TfrmPrintConfig::MakeDisplayFormats()
{
    auto* layout = new QVBoxLayout;
    layout->addWidget(new TDisplayFormatList(m_params));
    return layout;
}

QLayout* TfrmPrintConfig::MakeServices()
{
    auto* encoding = new QVBoxLayout;
    const std::pair<text::Number, bool TPrintParam::*> flags[] = {
        {text::SequencesWithLength, &TPrintParam::useDefinedSQLengths},
        {text::ItemsWithLength, &TPrintParam::useDefinedItemLengths},
        {text::GroupLengths, &TPrintParam::addGroupLengths}};
    for (const auto& [caption, flag] : flags)
        encoding->addWidget(Add(MakeCheckBox(Text(caption), BindingOf(flag))));
    encoding->addStretch();

    auto* grid = new QGridLayout;
    grid->addWidget(MakeGroup(PrintList::TransferSyntaxes, 1, true), 0, 0);
    grid->addWidget(MakeBox(text::PrintEncoding, encoding), 0, 1);
    grid->addWidget(MakeGroup(PrintList::MetaSOPClasses, 1, true), 1, 0);
    grid->addWidget(MakeGroup(PrintList::OptionalSOPClasses), 1, 1);
    return grid;
}

QLayout* TfrmPrintConfig::MakeFilmBox()
{
    auto* limits = new QGridLayout;
    limits->setColumnStretch(2, 1);
    AddField(*limits, text::Copies,
        MakeEditor(BindingOf(&TPrintParam::maxNumberOfCopies), {.range = Clamp(0, kMostCopies)}));
    // A printer refuses films whose smallest density is above the largest.
    AddField(*limits, text::SmallestDensity,
        MakeEditor(Binding<int>{[this] { return m_params.minDensity; },
                       [this](int density) { m_params.minDensity = std::min(density, m_params.maxDensity); }},
            {.range = kSmallestDensities}));
    AddField(*limits, text::LargestDensity,
        MakeEditor(Binding<int>{[this] { return m_params.maxDensity; },
                       [this](int density) { m_params.maxDensity = std::max(density, m_params.minDensity); }},
            {.range = kDensities}));
    auto* compare = new QPushButton(Text(text::GreyForComparison));
    compare->setAutoDefault(false);
    connect(compare, &QPushButton::clicked, this, [this] { TfrmPrintCharacteristic(this).exec(); });
    limits->addWidget(compare, 1, 3, limits->rowCount() - 1, 1, Qt::AlignBottom);

    auto* grid = new QGridLayout;
    using enum PrintList;
    const PrintList groups[][3] = {{MagnificationTypes, BorderDensities, EmptyImageDensities},
        {Priorities, FilmOrientations, Polarities}};
    for (int row = 0; row < 2; ++row)
        for (int column = 0; column < 3; ++column)
            grid->addWidget(MakeGroup(groups[row][column]), row, column);
    grid->addWidget(MakeGroup(Trimmings), 2, 0);
    grid->addWidget(MakeBox(text::Limits, limits), 2, 1, 1, 2);
    return grid;
}

QLayout* TfrmPrintConfig::MakeAnnotations()
{
    auto* format = new QComboBox;
    format->setEditable(true);
    format->addItems({QStringLiteral("ANNOTATION"), QStringLiteral("LABEL")});
    connect(format, &QComboBox::currentTextChanged, this,
        [this](const QString& text) { m_params.annotationDisplayFormatID = text.trimmed(); });

    auto* grid = new QGridLayout;
    grid->setColumnStretch(1, 1);
    AddField(*grid, text::AnnotationFormat, {format, [this, format] {
                                                 const QSignalBlocker blocker(format);
                                                 format->setCurrentText(m_params.annotationDisplayFormatID);
                                             }});
    grid->addWidget(new QLabel(Text(text::TextsOnFilm)), grid->rowCount(), 0, 1, 3);
    for (std::size_t i = 0; i < m_params.annotationBoxes.size(); ++i) {
        const int row = grid->rowCount();
        const Editor editor =
            MakeEditor(Binding<QString>{[this, i] { return m_params.annotationBoxes[i]; },
                           [this, i](const QString& text) { m_params.annotationBoxes[i] = text; }},
                {});
        Add(editor);
        grid->addWidget(new QLabel(QStringLiteral("[%1]").arg(i + 1)), row, 0);
        grid->addWidget(WithPlaceholders(editor.widget), row, 1, 1, 2);
    }
    grid->setRowStretch(grid->rowCount(), 1);
    return grid;
}

QWidget* TfrmPrintConfig::MakeGroup(PrintList list, int columns, bool needsOne)
{
    const PrintListRow& row = RowOf(list);
    auto* grid = new QGridLayout;
    const auto isLast = [this, &row, list](const QString& value) {
        return std::ranges::none_of(row.terms, [&](const PrintTerm& term) {
            return term.value != value && m_params[list].allowed.contains(term.value);
        });
    };
    const auto add = [&](const Editor& editor) {
        const int place = grid->count();
        grid->addWidget(Add(editor), place / columns, place % columns);
    };
    for (const PrintTerm& term : row.terms) {
        const QString value = term.value;
        add(MakeCheckBox(term.name,
            {[this, list, value] { return m_params[list].allowed.contains(value); },
                [this, list, value, needsOne, isLast](bool isAllowed) {
                    m_params.Allow(list, value, isAllowed || (needsOne && isLast(value)));
                    ShowValues();
                }}));
    }
    if (!row.numericKey.isEmpty())
        add(MakeCheckBox(Text(text::AsANumber),
            {[this, list] { return m_params[list].takesNumbers; },
                [this, list](bool takesNumbers) { m_params[list].takesNumbers = takesNumbers; }}));
    grid->setRowStretch(grid->rowCount(), 1);
    return MakeBox(row.caption, grid);
}

void TfrmPrintConfig::AddField(QGridLayout& grid, text::Number label, const Editor& editor)
{
    const int row = grid.rowCount();
    auto* text = new QLabel(Text(label));
    text->setBuddy(Add(editor));
    grid.addWidget(text, row, 0);
    grid.addWidget(editor.widget, row, 1);
}

QWidget* TfrmPrintConfig::Add(const Editor& editor)
{
    m_editors.push_back(editor);
    return editor.widget;
}

void TfrmPrintConfig::ShowValues()
{
    for (const Editor& editor : m_editors)
        editor.show();
    if (m_sizeFields)
        m_sizeFields->setEnabled(GetSelectedSize().has_value());
}

template <class T> Binding<T> TfrmPrintConfig::BindingOf(T TPrintParam::*value)
{
    return {[this, value] { return m_params.*value; },
        [this, value](const T& changed) { m_params.*value = changed; }};
}

std::optional<TFilmSizeID> TfrmPrintConfig::GetSelectedSize() const
{
    const QListWidgetItem* item = m_filmSizes->currentItem();
    if (!item || !m_params[PrintList::FilmSizes].allowed.contains(item->text()))
        return {};
    return m_params.GetFilmSize(item->text());
}

void TfrmPrintConfig::SetMeasures(double height, double width, int resolution)
{
    auto size = GetSelectedSize();
    size->SetSize(height, width, resolution, m_unit);
    m_params.SetFilmSize(*size);
    ShowValues();
}

Binding<QString> TfrmPrintConfig::MeasureBinding(
    double (TFilmSizeID::*measure)(FilmUnit) const, std::function<void(const TFilmSizeID&, double)> change)
{
    return {[this, measure] {
                const auto size = GetSelectedSize();
                return size ? MeasureText(((*size).*measure)(m_unit), m_unit) : QString();
            },
        [this, change = std::move(change)](const QString& text) {
            const auto size = GetSelectedSize();
            if (const auto length = FloatFromText(text); length && size)
                change(*size, *length);
        }};
}
