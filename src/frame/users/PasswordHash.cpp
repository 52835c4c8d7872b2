/*
 * Turns passwords into salted PBKDF2 text and checks entries against it. HashPassword draws a new
 * salt each time; PasswordMatches takes rounds and salt from the stored text and derives the hash
 * again, or compares directly when IsPasswordHash doesn't know the form.
 */
#include "frame/users/PasswordHash.h"

#include "platform/AsciiCase.h"

#include <QPasswordDigestor>
#include <QRandomGenerator>
#include <QStringList>

namespace {

// The stored form: mark, rounds, salt and hash, parted by "$", the last two as Base64.
constexpr QLatin1String kMark("PBKDF2-SHA256");
// Applies to new hashes only. Stored ones carry their own number, so this one can change without
// making them useless.
constexpr int kRounds = 100'000;
constexpr int kSaltSize = 16;
// Not part of the stored text: with another size, existing hashes would no longer match.
constexpr int kHashSize = 32;

QByteArray Hash(const QString& password, const QByteArray& salt, int rounds)
{
    return QPasswordDigestor::deriveKeyPbkdf2(
        QCryptographicHash::Sha256, AsciiUpper(password).toUtf8(), salt, rounds, kHashSize);
}

bool SameBytes(const QByteArray& a, const QByteArray& b)
{
    // Collects the differences instead of returning at the first, so the time doesn't tell how
    // many bytes fit.
    int difference = a.size() != b.size();
    for (qsizetype i = 0; i < std::min(a.size(), b.size()); ++i)
        difference |= a[i] ^ b[i];
    return difference == 0;
}

}

QString HashPassword(const QString& password)
{
    QByteArray salt(kSaltSize, Qt::Uninitialized);
    for (char& byte : salt)
        byte = static_cast<char>(QRandomGenerator::system()->generate());
    return QStringList{kMark, QString::number(kRounds), QString::fromLatin1(salt.toBase64()),
        QString::fromLatin1(Hash(password, salt, kRounds).toBase64())}
        .join('$');
}

bool PasswordMatches(const QString& password, const QString& stored)
{
    if (!IsPasswordHash(stored))
        return SameBytes(AsciiUpper(password).toUtf8(), AsciiUpper(stored).toUtf8());
    const QStringList parts = stored.split('$');
    return SameBytes(Hash(password, QByteArray::fromBase64(parts[2].toLatin1()), parts[1].toInt()),
        QByteArray::fromBase64(parts[3].toLatin1()));
}

bool IsPasswordHash(const QString& stored)
{
    const QStringList parts = stored.split('$');
    // toInt gives 0 for text that is no number, so such an entry counts as plain, as does "A$B"
    // with its two parts.
    return parts.size() == 4 && parts[0] == kMark && parts[1].toInt() > 0 && !parts[3].isEmpty();
}
