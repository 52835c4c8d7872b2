// When a routing rule applies: a tree of conditions on an image and on how it came.
#pragma once

#include "foundation/dicom/Tag.h"
#include "platform/Exception.h"
#include "routing/rules/Description.h"

#include <memory>
#include <span>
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

struct Condition;

// A row of the table. Rules are read, written, described, edited and applied by it.
struct ConditionKind
{
    const char* name;    // in stored rules: "CalledAETITLE = ROUTER"
    text::Number text;   // its description, with "%s" for the attribute, if it has one, and for the pattern
    bool hasTag = false; // the user chooses an attribute, which follows the name: "Tag00080060 = 'CR'"
    bool (*holds)(const Condition& condition, const TDataset& image, const AssociationTitles& titles);
};

std::span<const ConditionKind> ConditionKinds();

struct Condition
{
    const ConditionKind* kind;
    QString pattern = {}; // "*" stands for any text, "?" for one character
    DicomTag tag = 0;

    bool operator==(const Condition&) const = default;
};

struct Constraint;

// Both conditions are always there.
struct JoinedConstraints
{
    bool isOr = false;
    std::shared_ptr<const Constraint> first;
    std::shared_ptr<const Constraint> second;
};

struct Constraint
{
    std::variant<Condition, JoinedConstraints> value;
};

Constraint Join(Constraint first, bool isOr, Constraint second);

// The stored form: "((Tag00080060 = 'CR') AND (CalledAETITLE = ROUTER))". Raises EParserError.
Constraint ParseConstraint(const QString& text);
QString ToText(const Constraint& constraint);

bool Matches(const Constraint& constraint, const TDataset& image, const AssociationTitles& titles);

Description Describe(const Constraint& constraint);
