// Files that are replaced in one step.
#pragma once

#include <QSaveFile>

// Puts a written file in the place of the former one. False, and that stays, when not all of it got to the
// disk: QSaveFile::commit alone doesn't see that a full disk took only a part of the last bytes. It says only
// to the second try why it took no more.
[[nodiscard]] inline bool CommitFile(QSaveFile& file)
{
    return (file.flush() || file.flush()) && file.commit();
}
