// Files that are replaced in one step.
#pragma once

#include <QSaveFile>

// Writes all bytes. A full disk takes only a part of them, and tells its reason when the rest is written:
// after false the file knows it.
[[nodiscard]] inline bool WriteWhole(QIODevice& file, QByteArrayView bytes)
{
    while (!bytes.isEmpty()) {
        const qint64 written = file.write(bytes.data(), bytes.size());
        if (written <= 0) {
            if (auto* device = qobject_cast<QFileDevice*>(&file))
                device->flush(); // of what its buffer holds, a part may have been taken just now
            return false;
        }
        bytes = bytes.sliced(written);
    }
    return true;
}

// Puts a written file in the place of the former one. False, and that stays, when not all of it got to the
// disk: QSaveFile::commit alone doesn't see that a full disk took only a part of the last bytes. It says only
// to the second try why it took no more.
[[nodiscard]] inline bool CommitFile(QSaveFile& file)
{
    return (file.flush() || file.flush()) && file.commit();
}
