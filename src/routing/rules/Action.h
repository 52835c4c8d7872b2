// What a routing rule does with a study.
#pragma once

#include "database/store/FoundImages.h"
#include "foundation/texts/TextNumbers.h"
#include "platform/Exception.h"
#include "routing/rules/Description.h"

#include <span>
#include <stop_token>

// The study waits until the user has corrected the rule, or what it names.
class ERuleToCorrect : public EAbort
{
    using EAbort::EAbort;
};

// The study waits: the disk of its images isn't there.
class EImagesAbsent : public EAbort
{
    using EAbort::EAbort;
};

// The study is passed on as far as that is possible at all. The text names the images that are left out.
class EImagesLeftOut : public EAbort
{
    using EAbort::EAbort;
};

struct RoutingAction
{
    QString type;                                    // as in its ActionKind
    std::vector<std::pair<QString, QString>> values; // of its parameters, by their names

    QString Get(const char* name) const; // empty when it isn't there
    void Set(const char* name, const QString& value);

    bool operator==(const RoutingAction&) const = default;
};

struct RoutedStudy
{
    ImageDatabase database;
    TImageKeys keys; // of patient and study
    QString rule;
    QDate date;          // on which the rule was found to match
    bool mayWait = true; // for images whose disk isn't there
};

struct ActionParameter
{
    const char* name;
    ParameterType type;
    text::Number label; // shown in place of a missing value
    const char* value;  // of a new action
};

struct ActionKind
{
    const char* type;
    text::Number text; // its description, with "%s" for each parameter that has a type
    std::vector<ActionParameter> parameters;
    bool isCopy; // takes its time, and may need many tries
    // Raises when it has to be tried again; what isn't a copy only ERuleToCorrect. The connection is to the
    // database of the study.
    void (*run)(const RoutingAction& action, const RoutedStudy& study, const IConnection& connection,
        const std::stop_token& stop);
};

std::span<const ActionKind> ActionKinds();
const ActionKind* FindActionKind(const QString& type); // upper and lower case differ

// The parameters in their stored form: `ScheduledTime=-1,"DICOMAddress=//Lab 2"`.
RoutingAction ReadAction(const QString& type, const QString& text);
QString ParametersToText(const RoutingAction& action);

Description Describe(const RoutingAction& action);

// The time of day at which a send action sends; nothing when it sends at once. Times are also read as other
// languages write them.
std::optional<QTime> GetScheduledTime(const RoutingAction& action);
void SetScheduledTime(RoutingAction& action, std::optional<QTime> time);
// How many whole minutes it takes until that time of day.
int MinutesUntil(QTime time, QTime now);
