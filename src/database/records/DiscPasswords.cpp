/*
 * Enciphers disc passwords with libsodium's secretbox and keeps them as rows of patcdpassword in
 * the standard database. StorePassword passes the password through ProtectPassword, inserts the
 * row and then names the disc after the row's id. RevealPassword undoes ProtectPassword on the
 * text that a row holds. Both depend on one key file, which the first ProtectPassword creates, so
 * a text opens only where that same key lies.
 */
#include "database/records/DiscPasswords.h"

#include "database/DatabaseTexts.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlQuery.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/files/KeyFile.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "platform/DataFolder.h"

#include <QFile>
#include <QRandomGenerator>

#include <sodium.h>

namespace {

// Older rows have the password itself, in which there is no colon.
const QString kPrefix = QStringLiteral("box:");

const std::uint8_t* Bytes(const QByteArray& bytes)
{
    return reinterpret_cast<const std::uint8_t*>(bytes.constData());
}
std::uint8_t* Bytes(QByteArray& bytes)
{
    return reinterpret_cast<std::uint8_t*>(bytes.data());
}

// Needs sodium_init to have run. ProtectPassword sees to that by calling ReadKey before it asks
// for bytes.
QByteArray RandomBytes(int size)
{
    QByteArray bytes(size, '\0');
    randombytes_buf(bytes.data(), size);
    return bytes;
}

QString KeyPath()
{
    return DataPath(QStringLiteral("Config/DiscPasswords.key"));
}

// Empty when there is no key yet.
QByteArray ReadKey()
{
    if (sodium_init() < 0)
        throw Exception(QStringLiteral("There are no random numbers."));
    QFile file(KeyPath());
    // Only a missing file counts as "no key yet". One that can't be opened fails the size check
    // below and raises, so that ProtectPassword doesn't put a new key in its place and leave the
    // earlier passwords unreadable.
    if (!file.exists())
        return {};
    const QByteArray key = file.open(QFile::ReadOnly) ? QByteArray::fromHex(file.readAll()) : QByteArray();
    if (key.size() != crypto_secretbox_KEYBYTES)
        throw Exception(QStringLiteral("The key file %1 is damaged.").arg(file.fileName()));
    return key;
}

QString ProtectPassword(const QString& password)
{
    if (ReadKey().isEmpty())
        MakeKeyFile(KeyPath(), RandomBytes(crypto_secretbox_KEYBYTES).toHex());
    const QByteArray plain = password.toUtf8();
    // Secretbox must never see the same nonce twice under one key, so each password gets a fresh
    // one. It is no secret and travels in front of the box.
    const QByteArray nonce = RandomBytes(crypto_secretbox_NONCEBYTES);
    // The box is 16 bytes longer than the text. A password of 10 letters gives 26 bytes, 50 with
    // the nonce of 24, and so 68 characters of Base64 after the prefix.
    QByteArray box(plain.size() + crypto_secretbox_MACBYTES, '\0');
    // The key is read from the file again, as it may have been made just above. The temporary
    // array lives until the call returns.
    crypto_secretbox_easy(Bytes(box), Bytes(plain), plain.size(), Bytes(nonce), Bytes(ReadKey()));
    return kPrefix + QString::fromLatin1((nonce + box).toBase64());
}

IConnection OwnDatabase()
{
    return GetConnection(MultiDatabaseConfig().GetStandardDatabase().databaseFilepath);
}

}

QString MakeRandomPassword(int length)
{
    // The array ends with a zero character, hence the 1 taken off its size below; bounded()
    // excludes its upper limit.
    static constexpr char kCharacters[] = "ABCDEFGHIJKLMNPQRSTUVWXYZabcdefghjkmnopqrstuvwxyz23456789";
    QString password;
    while (password.size() < length)
        password +=
            QLatin1Char(kCharacters[QRandomGenerator::system()->bounded(int(sizeof kCharacters) - 1)]);
    return password;
}

StoredDiscPassword StorePassword(const QString& patientNames, QDate birthDate, const QString& password)
{
    constexpr int kLongestNames = 256;
    const IConnection connection = OwnDatabase();
    // The disc's name needs the id that the INSERT answers, so the row starts as 'none' and gets
    // its name in a second statement. The transaction keeps the two together.
    TSqlTransaction transaction(connection);
    TSqlQuery insert(connection,
        "INSERT INTO patcdpassword (insertdate, mediumname, patientname, birthdate, passwordtext) "
        "VALUES (:now, 'none', :names, :birthdate, :password) RETURNING id");
    insert.Bind("now", QDateTime::currentDateTime())
        .Bind("names", CutText(patientNames, kLongestNames))
        .Bind("birthdate", birthDate)
        .Bind("password", ProtectPassword(password))
        .ExecFirst();
    StoredDiscPassword stored;
    stored.id = insert.GetInt(0);
    stored.mediumName = SanitizeFileName(QStringLiteral("%1 %2")
                                             .arg(stored.id, 5, 10, QLatin1Char('0'))
                                             .arg(DateToDisplayText(QDate::currentDate())));
    TSqlQuery(connection, "UPDATE patcdpassword SET mediumname = :name WHERE id = :id")
        .Bind("name", stored.mediumName)
        .Bind("id", stored.id)
        .Exec();
    transaction.Commit();
    return stored;
}

// Only marks the row; the enciphered password stays in it.
void DeletePassword(int id)
{
    TSqlQuery(OwnDatabase(), "UPDATE patcdpassword SET isdeleted = 1 WHERE id = :id").Bind("id", id).Exec();
}

QString RevealPassword(const QString& stored)
{
    if (!stored.startsWith(kPrefix))
        return stored;
    const QByteArray bytes = QByteArray::fromBase64(stored.mid(kPrefix.size()).toLatin1());
    const QByteArray nonce = bytes.left(crypto_secretbox_NONCEBYTES);
    const QByteArray box = bytes.mid(crypto_secretbox_NONCEBYTES);
    const QByteArray key = ReadKey();
    // A damaged text may be shorter than the 16 bytes of the tag, so the size is held at 0. The
    // condition below then raises before anything is deciphered. A box of 16 bytes or more also
    // means that the nonce before it is whole.
    QByteArray plain(std::max<qsizetype>(box.size() - crypto_secretbox_MACBYTES, 0), '\0');
    if (key.isEmpty() || box.size() < crypto_secretbox_MACBYTES
        || crypto_secretbox_open_easy(Bytes(plain), Bytes(box), box.size(), Bytes(nonce), Bytes(key)) != 0)
        throw Exception(Text(text::PasswordOfOtherStation));
    return QString::fromUtf8(plain);
}
