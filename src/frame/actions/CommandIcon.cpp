/*
 * Makes a QIcon from a name. Names that begin with "tiles " get an icon engine that paints a grid
 * of filled rectangles at the size Qt asks for; other names go to the icon theme, with the name
 * itself as path of the fallback.
 */
#include "frame/actions/CommandIcon.h"

#include <QGuiApplication>
#include <QIconEngine>
#include <QPainter>
#include <QPalette>

namespace {

class TTilesIcon : public QIconEngine
{
public:
    TTilesIcon(int columns, int rows)
        : m_columns(columns)
        , m_rows(rows)
    {
    }

    QIconEngine* clone() const override { return new TTilesIcon(m_columns, m_rows); }

    // The tiles lie on whole pixels, so that all look alike.
    void paint(QPainter* painter, const QRect& rect, QIcon::Mode mode, QIcon::State) override
    {
        const auto group = mode == QIcon::Disabled ? QPalette::Disabled : QPalette::Normal;
        const QColor colour = QGuiApplication::palette().color(group, QPalette::ButtonText);
        const int gap = std::max(1, rect.width() / 20);
        const int edge = rect.width() / 8;
        // A tile counts with the gap after it, and one gap is added because the last has none. In
        // 32 pixels, 3 columns have gap 1, edge 4 and width 25 / 3 = 8, so tiles of 7 pixels start
        // at 4, 12 and 20.
        const int width = (rect.width() - 2 * edge + gap) / m_columns;
        const int height = (rect.height() - 2 * edge + gap) / m_rows;
        const int left = rect.x() + (rect.width() - m_columns * width + gap) / 2;
        const int top = rect.y() + (rect.height() - m_rows * height + gap) / 2;
        for (int row = 0; row < m_rows; ++row)
            for (int column = 0; column < m_columns; ++column)
                painter->fillRect(
                    left + column * width, top + row * height, width - gap, height - gap, colour);
    }

    QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State state) override
    {
        QPixmap picture(size);
        // A new pixmap has undefined content, which would show between the tiles.
        picture.fill(Qt::transparent);
        QPainter painter(&picture);
        paint(&painter, picture.rect(), mode, state);
        return picture;
    }

private:
    const int m_columns;
    const int m_rows;
};

}

QIcon CommandIcon(const QString& name)
{
    const QLatin1String tiles("tiles ");
    if (!name.startsWith(tiles))
        return QIcon::fromTheme(name, QIcon(name));
    const QStringList numbers = name.mid(tiles.size()).split('x');
    // "tiles 2x3" splits into 2 columns and 3 rows. The QIcon takes ownership of the engine.
    return QIcon(new TTilesIcon(numbers.value(0).toInt(), numbers.value(1).toInt()));
}
