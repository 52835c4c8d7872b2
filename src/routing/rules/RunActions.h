// The work of the actions, as rows of ActionKinds name it.
#pragma once

#include "routing/rules/Action.h"

// Only queues a job and doesn't heed stop.
void SendStudy(const RoutingAction& action, const RoutedStudy& study, const IConnection& connection,
    const std::stop_token& stop);
// Raises EAbort when stop is requested between two images, as does CopyStudyToDatabase; the copies
// made so far remain.
void CopyStudyToFolder(const RoutingAction& action, const RoutedStudy& study, const IConnection& connection,
    const std::stop_token& stop);
void CopyStudyToDatabase(const RoutingAction& action, const RoutedStudy& study, const IConnection& connection,
    const std::stop_token& stop);
// Doesn't wait for the user to answer.
void ShowDebugNotification(const RoutingAction& action, const RoutedStudy& study,
    const IConnection& connection, const std::stop_token& stop);
