#include "frame/startup/Skin.h"

#include <QApplication>
#include <QIcon>
#include <QPalette>
#include <QStyleFactory>

namespace {

struct SkinColours
{
    QRgb window, base, button, text, dimmed, highlight, highlightedText, edge;
};
constexpr SkinColours kDark{
    0xFF1E2025, 0xFF16181C, 0xFF2A2D35, 0xFFD3D6DC, 0xFF767B87, 0xFF5F6A87, 0xFFFFFFFF, 0xFF0E0F12};
constexpr SkinColours kLight{
    0xFFEEEEEE, 0xFFFFFFFF, 0xFFE0E0E0, 0xFF202020, 0xFF808080, 0xFF1B4BA5, 0xFFFFFFFF, 0xFFB1B1B1};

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

}

void ApplySkin(const QString& name)
{
    const bool isDark = name.compare(QLatin1String("WMP11"), Qt::CaseInsensitive) == 0;
    // Without a display Qt would look for icons in its resources only.
    QIcon::setThemeSearchPaths({QStringLiteral("/usr/share/icons"), QStringLiteral(":/icons")});
    QIcon::setThemeName(isDark ? QStringLiteral("breeze-dark") : QStringLiteral("breeze"));
    QApplication::setStyle(QStyleFactory::create(QStringLiteral("Fusion")));
    QApplication::setPalette(MakePalette(isDark ? kDark : kLight));
}
