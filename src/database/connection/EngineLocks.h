#pragma once

// The database engine shares locks between programs in memory that they have in common. As it is packaged, a
// program that is killed while it holds one leaves all others waiting for ever. Called before the engine is
// loaded, this has the system hand such a lock on to the next program instead: the engine itself finds out
// what the dead one had begun, and completes or drops it. It also learns that a killed program is gone when
// whoever started that doesn't ask for its end. That memory also gets its room on the disk when it
// is made: a disk that becomes full later would end whoever writes there.
void UseLocksThatOutliveTheirHolder();
