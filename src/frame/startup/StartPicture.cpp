/*
 * Shows the product's name and picture, in dialogs and as a splash screen. ShowStartPicture lays
 * the header out on a widget that is never shown, grabs it as a pixmap and waits briefly until the
 * desktop displays the result. The caller owns the returned picture.
 */
#include "frame/startup/StartPicture.h"

#include "frame/startup/Edition.h"
#include "platform/DataFolder.h"
#include "platform/Version.h"

#include <QDeadlineTimer>
#include <QGuiApplication>
#include <QLabel>
#include <QSplashScreen>
#include <QVBoxLayout>
#include <QWindow>

void AddProductHeader(QVBoxLayout& layout)
{
    auto* header = new QLabel(Edition().productName + QStringLiteral(" v") + QLatin1String(kProgramVersion));
    QFont bold = header->font();
    bold.setBold(true);
    header->setFont(bold);
    header->setAlignment(Qt::AlignCenter);
    layout.addWidget(header);
    // Without a readable file the title stands alone. The picture is fitted into 258 x 132: one of
    // 516 x 132 becomes 258 x 66.
    if (const QPixmap picture(DataPath(Edition().loginPicture)); !picture.isNull()) {
        auto* label = new QLabel;
        label->setPixmap(picture.scaled(258, 132, Qt::KeepAspectRatio, Qt::SmoothTransformation));
        layout.addWidget(label, 0, Qt::AlignCenter);
    }
}

std::unique_ptr<QSplashScreen> ShowStartPicture()
{
    QWidget sheet; // with its own colours: those of the program may not be set yet
    sheet.setPalette(QPalette(QColor(0xD3, 0xD6, 0xDC), QColor(0x1E, 0x20, 0x25)));
    auto* layout = new QVBoxLayout(&sheet);
    layout->setContentsMargins(48, 40, 48, 40);
    layout->setSpacing(24);
    AddProductHeader(*layout);

    auto picture = std::make_unique<QSplashScreen>(sheet.grab());
    picture->show();
    // The picture is also the connection's context, so the connection ends with it and own can't
    // dangle. A null window, when the focus leaves the program, doesn't hide it.
    QObject::connect(qApp, &QGuiApplication::focusWindowChanged, picture.get(),
        [own = picture.get()](const QWindow* window) {
            if (window && window != own->windowHandle())
                own->hide();
        });
    // Only the screen is served: requests have to wait until the program has started.
    const auto onlyScreen = QEventLoop::ExcludeUserInputEvents | QEventLoop::ExcludeSocketNotifiers;
    for (const QDeadlineTimer soon(200); !picture->windowHandle()->isExposed() && !soon.hasExpired();)
        QCoreApplication::processEvents(onlyScreen, 10);
    // Calls the base class on purpose: QSplashScreen::repaint would also process events, without
    // the exclusions above.
    picture->QWidget::repaint();
    return picture;
}
