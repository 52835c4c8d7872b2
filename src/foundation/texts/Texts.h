// Short ways to the texts of the user interface. Without a translation service texts stay as they are.
#pragma once

#include "interfaces/Translation.h"

// Raises "ITranslation not registered." without the service.
std::shared_ptr<ITranslation> GetTranslation();

QString Translated(const QString& text);

// At the end of a window's constructor.
void TranslateWindow(QObject& window);
