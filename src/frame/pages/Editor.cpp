/*
 * Builds the input fields of configuration pages. A maker creates a widget, connects the user's
 * actions to the setter of a Binding, and returns an Editor whose show copies the stored value
 * into the widget; fields that are typed into also return a store for text that is still pending.
 * The functions hold the widget as a plain pointer, so they must not be called after it is
 * deleted. In text fields the widget's modified flag marks pending text: show leaves such text
 * alone, and store clears the flag before it writes.
 */
#include "frame/pages/Editor.h"

#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"
#include "frame/config/ConfigPaths.h"
#include "frame/config/viewer/PicIndexConfig.h"
#include "frame/gui/TitleValidator.h"
#include "platform/Exception.h"

#include <QCheckBox>
#include <QColorDialog>
#include <QComboBox>
#include <QDir>
#include <QFileDialog>
#include <QFontDialog>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPainter>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRegularExpressionValidator>
#include <QSignalBlocker>
#include <QSpinBox>
#include <QTimer>

namespace {

constexpr QSize kSwatch(48, 14);

// Lines of text, stored when the field is left.
class TLinesEdit : public QPlainTextEdit
{
public:
    std::function<void()> onLeave;

protected:
    void focusOutEvent(QFocusEvent* event) override
    {
        QPlainTextEdit::focusOutEvent(event);
        Guarded(onLeave);
    }
};

// A button beside a field; one that looks for no key of its own.
QPushButton* MakeButton(const QString& text)
{
    auto* button = new QPushButton(text);
    button->setAutoDefault(false);
    return button;
}

// The layout makes the widgets children of the new one, which then owns them. The list must not be
// empty: its first widget receives the focus meant for the whole.
QWidget* SideBySide(std::initializer_list<QWidget*> widgets)
{
    auto* both = new QWidget;
    auto* layout = new QHBoxLayout(both);
    layout->setContentsMargins(0, 0, 0, 0);
    for (QWidget* widget : widgets)
        layout->addWidget(widget);
    both->setFocusProxy(*widgets.begin());
    return both;
}

// Makes a folder in which other programs look for files. One of another system can't be made here.
bool ProvideFolder(const QString& folder)
{
    // mkpath also succeeds when the folder is already there.
    if (!IsForeignPath(folder) && QDir().mkpath(folder))
        return true;
    ShowMessage(Text(text::FolderNotCreated).arg(folder), MessageKind::Warning);
    return false;
}

// Whether a button beside the field looks for a folder or file.
bool HasButton(TextKind kind)
{
    return kind == TextKind::ExchangeFolder || kind == TextKind::UsedFolder || kind == TextKind::UsedFile;
}

// File managers put quotes around a path that they copy.
QString WithoutQuotes(const QString& path)
{
    // The length is checked because a single quote both starts and ends the text, and slicing it
    // would ask for -1 characters. A quoted path of 6 characters gives the 4 from index 1.
    const bool isQuoted = path.size() > 1 && path.startsWith(u'"') && path.endsWith(u'"');
    return isQuoted ? path.sliced(1, path.size() - 2) : path;
}

Editor MakeLineEdit(const Binding<QString>& value, const FieldOptions<QString>& options)
{
    auto* line = new QLineEdit;
    line->setMaxLength(options.maxLength);
    // Short fields are as wide as their limit, long ones stop at 40 characters: with 7 pixels
    // each, a limit of 16 gives 136 pixels and the default limit 304.
    line->setMinimumWidth(std::min(options.maxLength, 40) * line->fontMetrics().averageCharWidth() + 24);
    if (options.kind == TextKind::Password)
        line->setEchoMode(QLineEdit::Password);
    if (options.kind == TextKind::Digits)
        line->setValidator(
            new QRegularExpressionValidator(QRegularExpression(QStringLiteral("[0-9]*")), line));
    if (options.kind == TextKind::AETitle)
        line->setValidator(MakeTitleValidator(line));

    // An equal text isn't set again, since that would move the cursor while the user is in the
    // field. Otherwise the cursor goes to the front, so that a long text shows its beginning.
    const auto show = [line, value] {
        if (line->isModified() || line->text() == value.get())
            return;
        line->setText(value.get());
        line->setCursorPosition(0);
    };
    const auto store = [line, value, show, kind = options.kind] {
        if (!line->isModified())
            return;
        // Cleared before anything else, because a message takes the focus away and editingFinished
        // comes again; that second call then finds nothing to store. It also lets show replace the
        // text at the end.
        line->setModified(false);
        QString text = kind == TextKind::UpperCase ? line->text().toUpper() : line->text();
        // Blanks go first, as quotes are recognised only at the very ends.
        if (HasButton(kind))
            text = PathFromSetting(WithoutQuotes(text.trimmed()));
        // A blank title is reported and not stored. An exchange folder is stored only once it
        // exists; for other kinds ProvideFolder isn't called.
        if (kind == TextKind::AETitle && text.trimmed().isEmpty())
            ShowMessage(Text(text::AETitleMissing), MessageKind::Warning);
        else if (kind != TextKind::ExchangeFolder || ProvideFolder(text))
            value.set(text);
        // Shows what is stored now: "ct1" turns into "CT1" in an upper-case field, and after a
        // refusal the former value returns.
        show();
    };
    QObject::connect(line, &QLineEdit::editingFinished, line, [store] { Guarded(store); });
    return {line, show, store};
}

}

// The locale may group digits, so 10000 reads 10,000 in American English.
QString DisplayText(int value)
{
    return QLocale().toString(value);
}

// Six significant digits: 0.1234567 is shown as 0.123457, with the locale's decimal sign.
QString DisplayText(double value)
{
    return QLocale().toString(value, 'g', 6);
}

QString DisplayText(const QString& value)
{
    return value;
}

// An invalid time gives an empty text.
QString DisplayText(QTime value)
{
    return value.toString(QStringLiteral("HH:mm"));
}

Editor MakeCheckBox(const QString& text, const Binding<bool>& value)
{
    auto* box = new QCheckBox(text);
    // clicked comes from the user and not from setChecked, so show stores nothing. As each click
    // is written at once, there is no store function.
    QObject::connect(
        box, &QCheckBox::clicked, box, [value](bool checked) { Guarded([&] { value.set(checked); }); });
    return {box, [box, value] { box->setChecked(value.get()); }};
}

Editor MakeEditor(const Binding<int>& value, const FieldOptions<int>& options)
{
    auto* box = new QSpinBox;
    const ConfigRange<int> range = options.range.value_or(ConfigRange<int>());
    box->setSingleStep(options.step);
    // Without tracking, typing 120 reports one value when the entry is finished, and not 1 and 12
    // on the way.
    box->setKeyboardTracking(false);
    box->setMinimumWidth(box->fontMetrics().averageCharWidth() * 18);
    if (!options.unit.isEmpty())
        box->setSuffix(u' ' + options.unit);

    const auto show = [box, value, range] {
        // setRange and setValue would emit valueChanged, which stores the number and calls show
        // again.
        const QSignalBlocker blocker(box);
        const int stored = value.get();
        // A stored value outside the range widens it, since the box would otherwise clamp the
        // value and show a number that isn't stored. With 1 to 100 and a stored 250 the box offers
        // 1 to 250.
        box->setRange(std::min(range.low, stored), std::max(range.high, stored));
        box->setValue(stored);
    };
    QObject::connect(box, &QSpinBox::valueChanged, box, [value, show](int number) {
        Guarded([&] { value.set(number); });
        // Shows the value that the binding holds after the attempt, and narrows a widened range
        // again once the stored value lies within the normal one.
        show();
    });
    // Makes the box read text that is still being typed. If the number differs, valueChanged
    // stores it.
    return {box, show, [box] { box->interpretText(); }};
}

Editor MakeEditor(const Binding<QString>& value, const FieldOptions<QString>& options)
{
    const Editor line = MakeLineEdit(value, options);
    if (!HasButton(options.kind))
        return line;

    // The cast holds because MakeLineEdit returns its QLineEdit as the widget.
    auto* edit = static_cast<QLineEdit*>(line.widget);
    auto* browse = MakeButton(QStringLiteral("..."));
    browse->setFixedWidth(browse->sizeHint().height() * 3 / 2);
    QObject::connect(browse, &QPushButton::clicked, browse, [browse, edit, line, kind = options.kind] {
        const QString path = kind == TextKind::UsedFile
            ? QFileDialog::getOpenFileName(browse->window(), {}, edit->text())
            : ChooseFolder(edit->text(), browse->window());
        if (path.isEmpty())
            return;
        edit->setText(path);
        // setText clears the modified flag, and store would return at once without it. A chosen
        // path thus takes the same way as a typed one, including the creation of an exchange
        // folder.
        edit->setModified(true);
        Guarded(line.store);
    });
    // The pair replaces the line as the widget, while show and store still work on the line.
    return {SideBySide({edit, browse}), line.show, line.store};
}

Editor MakeEditor(const Binding<QStringList>& value, const FieldOptions<QStringList>&)
{
    constexpr int kLines = 6;
    auto* edit = new TLinesEdit;
    edit->setLineWrapMode(QPlainTextEdit::NoWrap);
    // Tab moves on to the next field instead of being inserted into the text.
    edit->setTabChangesFocus(true);
    edit->setFixedHeight(edit->fontMetrics().lineSpacing() * kLines + 16);
    edit->setMinimumWidth(edit->fontMetrics().averageCharWidth() * 50);

    const auto store = [edit, value] {
        if (!edit->document()->isModified())
            return;
        edit->document()->setModified(false);
        QStringList lines = edit->toPlainText().split(u'\n');
        // Blank lines at the end are dropped, those in between stay: "a", "", "b", "" is stored as
        // "a", "", "b". An empty field gives an empty list.
        while (!lines.isEmpty() && lines.last().trimmed().isEmpty())
            lines.removeLast();
        value.set(lines);
    };
    const auto show = [edit, value] {
        const QString text = value.get().join(u'\n');
        // Pending text is kept, and setting an equal one would lose the cursor's place.
        if (edit->document()->isModified() || edit->toPlainText() == text)
            return;
        edit->setPlainText(text);
        edit->document()->setModified(false);
    };
    edit->onLeave = store;
    return {edit, show, store};
}

Editor MakeEditor(const Binding<QColor>& value, const FieldOptions<QColor>&)
{
    auto* button = MakeButton({});
    button->setIconSize(kSwatch);
    // The handler only stores; the swatch changes with the next show.
    QObject::connect(button, &QPushButton::clicked, button, [button, value] {
        if (const auto color = ChooseColor(value.get(), button->window()))
            Guarded([&] { value.set(*color); });
    });
    return {button, [button, value] {
                button->setIcon(ColorIcon(value.get(), kSwatch));
                // The button has no text, so screen readers get the colour's name, such as
                // #ff0000.
                button->setAccessibleName(value.get().name());
            }};
}

// The example stands on black, as the texts do that it is for.
Editor MakeEditor(const Binding<ConfigFont>& value, const FieldOptions<ConfigFont>&)
{
    auto* example = new QLabel(Text(text::Example));
    example->setAutoFillBackground(true);
    example->setMargin(6);
    auto* font = MakeButton(QStringLiteral("..."));
    QObject::connect(font, &QPushButton::clicked, font, [font, value] {
        bool isChosen = false;
        // The whole value is copied and only its font replaced, so the colour stays as it is.
        ConfigFont chosen = value.get();
        chosen.font = QFontDialog::getFont(
            &isChosen, chosen.font, font->window(), {}, QFontDialog::DontUseNativeDialog);
        if (isChosen)
            Guarded([&] { value.set(chosen); });
    });
    // Lets the colour field edit one part of the value. The setter reads the font at the moment of
    // writing, so a font chosen in the meantime isn't undone.
    const Binding<QColor> colorValue{[value] { return value.get().color; },
        [value](const QColor& color) {
            value.set({value.get().font, color});
        }};
    const Editor color = MakeEditor(colorValue, {});

    QWidget* all = SideBySide({font, color.widget, example});
    return {all, [example, value, color] {
                // The page calls only the outer show, so the swatch has to be refreshed from here.
                color.show();
                const ConfigFont stored = value.get();
                example->setFont(stored.font);
                QPalette palette = example->palette();
                palette.setColor(QPalette::Window, Qt::black);
                palette.setColor(QPalette::WindowText, stored.color);
                example->setPalette(palette);
                example->setToolTip(
                    QStringLiteral("%1, %2").arg(stored.font.family()).arg(stored.font.pointSize()));
            }};
}

Editor MakeChoice(NamedPlaces places)
{
    auto* box = new QComboBox;
    for (const auto& [name, icon] : places.names) {
        box->addItem(icon, name);
        if (!icon.isNull())
            box->setIconSize(icon.availableSizes().value(0));
    }
    // Number of named entries, and also the place of one extra entry for a stored value that has
    // no name. With three names, that entry is at index 3.
    const int count = box->count();

    const auto show = [box, count, places] {
        // The extra entry is removed once a named value is stored. For an unnamed one it is added
        // at most once, and its text is renewed at each call.
        const int current = places.current();
        if (current >= 0 && box->count() > count)
            box->removeItem(count);
        if (current < 0) {
            if (box->count() == count)
                box->addItem({});
            box->setItemText(count, places.otherName());
        }
        box->setCurrentIndex(current < 0 ? count : current);
    };
    // activated reports the user's choice and not setCurrentIndex, so show writes nothing. The
    // extra entry stands for what is already stored, so choosing it does nothing.
    QObject::connect(box, &QComboBox::activated, box, [count, places](int place) {
        if (place < count)
            Guarded([&] { places.choose(place); });
    });
    return {box, show};
}

Editor MakeNote(std::function<QString()> text)
{
    auto* label = new QLabel;
    // Keeps Qt from reading a text with angle brackets as markup.
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    return {label, [label, text = std::move(text)] { label->setText(text()); }};
}

Editor MakeStatus(std::function<QString()> text, std::function<QString()> details)
{
    Editor note = MakeNote([text = std::move(text)] {
        // The timer below calls this again and again, so a failed look-up becomes a text instead
        // of leaving the handler. The next second tries anew.
        try {
            const QString status = text();
            return status.isEmpty() ? QStringLiteral("-") : status; // nothing has happened yet
        } catch (const Exception&) {
            return QStringLiteral("Failed to retrieve Status.");
        }
    });
    if (details)
        note.show = [label = note.widget, show = note.show, details = std::move(details)] {
            show();
            try {
                label->setToolTip(ToolTipText(details().replace(QLatin1String("; "), QLatin1String("\n"))));
            } catch (const Exception&) {
                label->setToolTip({}); // the text says that there is nothing to read
            }
        };
    auto* timer = new QTimer(note.widget);
    // The timer takes a copy of show, so this must come after the hint was added to it. As a child
    // of the label, the timer ends with it.
    timer->callOnTimeout(note.show);
    timer->start(std::chrono::seconds(1));
    return note;
}

QIcon ColorIcon(const QColor& color, const QSize& size)
{
    QPixmap swatch(size);
    swatch.fill(color);
    QPainter painter(&swatch);
    painter.setPen(Qt::darkGray);
    // A pen of one pixel draws the right and lower edges one pixel beyond the rectangle's size.
    // For 48 x 14 the rectangle is 47 x 13, which keeps the frame inside the picture.
    painter.drawRect(swatch.rect().adjusted(0, 0, -1, -1));
    return swatch;
}

std::optional<QColor> ChooseColor(const QColor& color, QWidget* parent)
{
    const QColor chosen = QColorDialog::getColor(color, parent, {}, QColorDialog::DontUseNativeDialog);
    // The dialog returns an invalid colour when it is cancelled.
    return chosen.isValid() ? std::optional(chosen) : std::nullopt;
}

QString ChooseFolder(const QString& folder, QWidget* parent)
{
    return QFileDialog::getExistingDirectory(parent, {}, folder);
}
