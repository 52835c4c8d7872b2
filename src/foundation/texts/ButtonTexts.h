// The buttons that Qt itself gives to questions and dialogs, in the user's language.
#pragma once

#include "foundation/texts/TextNumbers.h"

#include <QTranslator>

namespace text {
inline constexpr Number No{14010};
inline constexpr Number Yes{14011};
}

class TButtonTexts final : public QTranslator
{
public:
    using QTranslator::QTranslator;

    bool isEmpty() const override { return false; }
    QString translate(const char* context, const char* sourceText, const char* disambiguation = nullptr,
        int count = -1) const override;
};
