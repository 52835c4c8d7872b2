#pragma once

struct DatabaseName;

// The client library waits a quarter of an hour for a server that is out of reach, and has no setting for it.
// After this, its open connections to that server fail within half a minute.
void LimitSilence(const DatabaseName& server);
