// Texts as values of codes, which allow capitals, digits and blanks only.
#pragma once

#include <QString>

// "Lumbar spine, lat." becomes "LUMBAR SPINE LAT", "Schädel" becomes "SCHADEL".
QString CodeOf(const QString& text);
