// When a routing rule applies: a tree of conditions on an image and on how it came.
#pragma once

#include "foundation/dicom/Tag.h"
#include "platform/Exception.h"
#include "routing/rules/Description.h"

#include <memory>
#include <variant>

class TDataset;

class EParserError : public Exception
{
    using Exception::Exception;
};

// The titles by which sender and receiver called each other.
struct AssociationTitles
{
    QString calling;
    QString called;
};

// In patterns "*" stands for any text and "?" for one character.
struct TagMatch
{
    DicomTag tag = 0;
    QString pattern;

    bool operator==(const TagMatch&) const = default;
};

struct TitleMatch
{
    bool isCalling = true; // else the called one
    QString pattern;

    bool operator==(const TitleMatch&) const = default;
};

struct Constraint;

// Both are always there.
struct JoinedConstraints
{
    bool isOr = false;
    std::shared_ptr<const Constraint> first;
    std::shared_ptr<const Constraint> second;
};

struct Constraint
{
    std::variant<TagMatch, TitleMatch, JoinedConstraints> value;
};

Constraint Join(Constraint first, bool isOr, Constraint second);

// The stored form: "((Tag00080060 = 'CR') AND (CalledAETITLE = ROUTER))". Raises EParserError.
Constraint ParseConstraint(const QString& text);
QString ToText(const Constraint& constraint);

// Titles count with their case, attributes without.
bool Matches(const Constraint& constraint, const TDataset& image, const AssociationTitles& titles);

Description Describe(const Constraint& constraint);

bool WildcardMatch(QStringView text, QStringView pattern);
