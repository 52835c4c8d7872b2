#include "frame/startup/Skin.h"

#include "foundation/texts/Texts.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "platform/DataFolder.h"

#include <QAbstractSpinBox>
#include <QApplication>
#include <QComboBox>
#include <QDialog>
#include <QDir>
#include <QIcon>
#include <QPainter>
#include <QPalette>
#include <QProxyStyle>
#include <QResource>
#include <QStyleFactory>
#include <QStyleOption>
#include <QVBoxLayout>

namespace {

struct SkinColours
{
    QRgb window, base, button, text, dimmed, highlight, highlightedText, edge;
};
constexpr SkinColours kDark{
    0xFF1E2025, 0xFF16181C, 0xFF2A2D35, 0xFFD3D6DC, 0xFF767B87, 0xFF5F6A87, 0xFFFFFFFF, 0xFF0E0F12};
constexpr SkinColours kLight{
    0xFFEEEEEE, 0xFFFFFFFF, 0xFFE0E0E0, 0xFF202020, 0xFF808080, 0xFF1B4BA5, 0xFFFFFFFF, 0xFFB1B1B1};

// Menus, tool bars and tabs
constexpr SkinColours kDarkBars{
    0xFF3F4658, 0xFF3F4658, 0xFF3F4658, 0xFFFFFFFF, 0xFF8892AA, 0xFF5F6A87, 0xFFFFFFFF, 0xFF0E0F12};
constexpr SkinColours kLightBars{
    0xFFE0E0E0, 0xFFEEEEEE, 0xFFE0E0E0, 0xFF000000, 0xFF808080, 0xFFB7BFD4, 0xFF000000, 0xFFB1B1B1};

QPalette MakePalette(const SkinColours& c)
{
    QPalette palette(QColor::fromRgb(c.button), QColor::fromRgb(c.window));
    const std::pair<QPalette::ColorRole, QRgb> roles[] = {
        {QPalette::Window, c.window},
        {QPalette::Base, c.base},
        {QPalette::AlternateBase, c.window},
        {QPalette::ToolTipBase, c.button},
        {QPalette::Button, c.button},
        {QPalette::Highlight, c.highlight},
        {QPalette::HighlightedText, c.highlightedText},
        {QPalette::Link, c.highlight},
        {QPalette::Shadow, c.edge},
        {QPalette::Dark, c.edge},
        {QPalette::PlaceholderText, c.dimmed},
    };
    for (const auto& [role, colour] : roles)
        palette.setColor(role, QColor::fromRgb(colour));
    for (const auto role :
        {QPalette::WindowText, QPalette::Text, QPalette::ButtonText, QPalette::ToolTipText}) {
        palette.setColor(role, QColor::fromRgb(c.text));
        palette.setColor(QPalette::Disabled, role, QColor::fromRgb(c.dimmed));
    }
    return palette;
}

// The desktop cuts off a title that has no room between its buttons.
void WidenToTitle(QDialog& dialog)
{
    constexpr int kButtonLetters = 18;
    constexpr double kWiderFont = 1.25; // how much wider the font of titles may be than the program's
    QFont font = dialog.font();
    font.setBold(true);
    const QFontMetrics metrics(font);
    const int width = qRound(kWiderFont * metrics.horizontalAdvance(dialog.windowTitle()))
        + kButtonLetters * metrics.averageCharWidth();
    if (width <= std::max(dialog.sizeHint().width(), dialog.minimumWidth()))
        return;
    if (auto* column = qobject_cast<QVBoxLayout*>(dialog.layout()))
        column->addStrut(width); // some layouts set the limits of the dialog themselves
    else
        dialog.setMinimumWidth(width);
}

// The picture that Display.ini names for tool bars. It only tints them, so that icons and texts stay
// readable.
QPixmap LoadBarPicture(const QColor& barColour)
{
    constexpr double kPictureShare = 0.25;
    const QString name =
        GUIConfig().ReadStringValue(QStringLiteral("Config"), QStringLiteral("ToolbarBackground"), {});
    QPixmap picture(name.isEmpty() ? QString() : ResolvePath(QDir(GetExeDir()).absoluteFilePath(name)));
    if (picture.isNull())
        return {};
    QPainter painter(&picture);
    painter.setOpacity(1 - kPictureShare);
    painter.fillRect(picture.rect(), barColour);
    return picture;
}

// The wheel scrolls. A list that it passes on its way would choose another patient, station or printer, and a
// number change, unless the user has clicked it.
class TWheelGuard : public QObject
{
public:
    bool eventFilter(QObject* object, QEvent* event) override
    {
        const bool isMeant =
            qobject_cast<QAbstractSpinBox*>(object) && static_cast<QWidget*>(object)->hasFocus();
        if (event->type() != QEvent::Wheel || isMeant)
            return false;
        event->ignore();
        return true;
    }
};

// Icons of commands that can't be given now are faint on dark bars too.
class TSkinStyle : public QProxyStyle
{
public:
    explicit TSkinStyle(const QPixmap& barPicture)
        : QProxyStyle(QStyleFactory::create(QStringLiteral("Fusion")))
        , m_barPicture(barPicture)
    {
    }

    void drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
        const QWidget* widget) const override
    {
        if (element == CE_ToolBar && !m_barPicture.isNull())
            painter->drawTiledPixmap(option->rect, m_barPicture);
        else
            QProxyStyle::drawControl(element, option, painter, widget);
    }

    using QProxyStyle::polish;
    void polish(QWidget* widget) override
    {
        QProxyStyle::polish(widget);
        if (auto* dialog = qobject_cast<QDialog*>(widget))
            WidenToTitle(*dialog);
        if (!qobject_cast<QComboBox*>(widget) && !qobject_cast<QAbstractSpinBox*>(widget))
            return;
        widget->setFocusPolicy(static_cast<Qt::FocusPolicy>(widget->focusPolicy() & Qt::StrongFocus));
        widget->installEventFilter(&m_wheelGuard);
    }

    // A click only selects a row or a file, also where the desktop opens files by one.
    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
        QStyleHintReturn* data) const override
    {
        return hint == SH_EtchDisabledText || hint == SH_ItemView_ActivateItemOnSingleClick
            ? 0
            : QProxyStyle::styleHint(hint, option, widget, data);
    }

    // Fusion leaves long captions of buttons no distance from the frame. Without room between the rows of a
    // list, the marks above capital letters are cut off.
    QSize sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& contents,
        const QWidget* widget) const override
    {
        constexpr int kDistance = 12;
        constexpr int kBetweenRows = 4;
        const QSize size = QProxyStyle::sizeFromContents(type, option, contents, widget);
        if (type == CT_ItemViewItem)
            return size + QSize(0, kBetweenRows);
        return type == CT_PushButton ? size.expandedTo({contents.width() + 2 * kDistance, 0}) : size;
    }

    // Fusion frames check boxes darker than the window. In a dark window nobody would see an empty one.
    void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
        const QWidget* widget) const override
    {
        QProxyStyle::drawPrimitive(element, option, painter, widget);
        if (element != PE_IndicatorCheckBox && element != PE_IndicatorRadioButton)
            return;
        painter->save();
        painter->setPen(option->palette.color(QPalette::Disabled, QPalette::Text));
        painter->setBrush(Qt::NoBrush);
        const QRectF frame = QRectF(option->rect).adjusted(0.5, 0.5, -0.5, -0.5);
        if (element == PE_IndicatorCheckBox) {
            painter->drawRect(frame);
        } else {
            painter->setRenderHint(QPainter::Antialiasing);
            painter->drawEllipse(frame);
        }
        painter->restore();
    }

    QPixmap generatedIconPixmap(
        QIcon::Mode mode, const QPixmap& pixmap, const QStyleOption* option) const override
    {
        if (mode != QIcon::Disabled)
            return QProxyStyle::generatedIconPixmap(mode, pixmap, option);
        QPixmap faint(pixmap.size());
        faint.setDevicePixelRatio(pixmap.devicePixelRatio());
        faint.fill(Qt::transparent);
        QPainter painter(&faint);
        painter.setOpacity(0.35);
        painter.drawPixmap(0, 0, pixmap);
        return faint;
    }

private:
    const QPixmap m_barPicture;
    TWheelGuard m_wheelGuard;
};

}

void ApplySkin(const QString& name)
{
    const bool isDark = name.compare(QLatin1String("WMP11"), Qt::CaseInsensitive) == 0;
    // The icons of a patient disc are in a file beside the program.
    QResource::registerResource(QApplication::applicationDirPath() + QStringLiteral("/icons.rcc"));
    // Without a display Qt would look for icons in its resources only.
    QIcon::setThemeSearchPaths({QStringLiteral("/usr/share/icons"), QStringLiteral(":/icons")});
    QIcon::setThemeName(isDark ? QStringLiteral("breeze-dark") : QStringLiteral("breeze"));
    const QPalette bars = MakePalette(isDark ? kDarkBars : kLightBars);
    QApplication::setStyle(new TSkinStyle(LoadBarPicture(bars.color(QPalette::Window))));
    QApplication::setPalette(MakePalette(isDark ? kDark : kLight));
    for (const char* name : {"QMenuBar", "QMenu", "QToolBar", "QTabBar"})
        QApplication::setPalette(bars, name);
}

void ApplyFont()
{
    constexpr int kPointSize = 9;
    QApplication::setFont(
        QFont(ConfiguredFontName(), qRound(kPointSize * GUIConfig().ScalingFactor / 100.0)));
}
