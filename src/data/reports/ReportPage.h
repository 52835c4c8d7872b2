// A structured report as a page that can be read and printed.
#pragma once

#include <QString>

struct SRDocument;

// HTML. Its links lead to places on the page, and it needs no other file.
QString RenderHTML(const SRDocument& document);
