#pragma once

#include <QString>

class TElement;

// An attribute as a row of the study browser holds it. Long and binary values are only named.
QString RowTextOf(const TElement& element);
