/*
 * Names the patient directions at the four sides of a picture and draws them there. LettersOfSides
 * takes each screen direction back through the orientation to the image, then along the row and
 * column axes into the patient, where LettersOfDirection picks the letters.
 */
#include "filters/annotation/OrientationLetters.h"

#include <array>
#include <numbers>

// Expects a vector of length 1, since its parts are compared with the cosine of 45 degrees. (0.8,
// -0.6, 0) gives "L"; (0.7071, -0.7071, 0) gives "LA", equal parts keeping the order of the axes.
QString LettersOfDirection(const Vector3& direction)
{
    struct Axis
    {
        double part;
        char towards;
        char away;
    };
    std::array<Axis, 3> axes{{{direction.x, 'L', 'R'}, {direction.y, 'P', 'A'}, {direction.z, 'H', 'F'}}};
    std::ranges::stable_sort(axes, std::greater(), [](const Axis& axis) { return std::abs(axis.part); });

    constexpr double kNear = 1 / std::numbers::sqrt2 - 1e-5; // 45 degrees; headers round
    QString letters;
    for (const Axis& axis : axes)
        if (std::abs(axis.part) >= kNear)
            letters += QLatin1Char(axis.part > 0 ? axis.towards : axis.away);
    return letters;
}

SideLetters LettersOfSides(const PatientAxes& axes, Orientation orientation)
{
    const auto letters = [&](QPointF onScreen) {
        const QPointF onImage = orientation.Inverse().MapDirection(onScreen);
        return LettersOfDirection(axes.row * onImage.x() + axes.column * onImage.y());
    };
    // Screen y grows downwards, so the top is -1.
    return {.left = letters({-1, 0}),
        .top = letters({0, -1}),
        .right = letters({1, 0}),
        .bottom = letters({0, 1})};
}

void DrawOrientationLetters(const Sheet& sheet, const SideLetters& letters)
{
    const double margin = sheet.PlaceBehindRuler();
    const QRectF room = QRectF(QPointF(), sheet.size).adjusted(margin, margin, -margin, -margin);
    sheet.painter.setFont(sheet.style.Font(TextRole::Letter));
    const auto draw = [&](const QString& text, Qt::Alignment alignment) {
        sheet.Write(sheet.style, room, alignment, text, Qt::white);
    };
    draw(letters.left, Qt::AlignLeft | Qt::AlignVCenter);
    draw(letters.top, Qt::AlignHCenter | Qt::AlignTop);
    draw(letters.right, Qt::AlignRight | Qt::AlignVCenter);
    draw(letters.bottom, Qt::AlignHCenter | Qt::AlignBottom);
}
