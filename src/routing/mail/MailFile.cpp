/*
 * Builds the body of a mail in a temporary file, with Write raising when the bytes can't be
 * stored. Either AddImage runs once for each image and End closes the list, or AddEncrypted writes
 * a whole body and ends it itself. The file starts with its own Content-Type line and so continues
 * the lines of MailHead, which for that reason end without a blank one.
 */
#include "routing/mail/MailFile.h"

#include "foundation/files/CommitFile.h"
#include "frame/services/ServiceAccessors.h"
#include "platform/Exception.h"
#include "platform/TempFile.h"

#include <QDateTime>
#include <QUuid>

namespace {

constexpr int kBytesOfLine = 57; // they make a line of 76 characters
constexpr int kLines = 4096;     // so many are encoded at once
constexpr qint64 kHeadOfPart = 300;

QByteArray RandomName()
{
    return QUuid::createUuid().toByteArray(QUuid::Id128);
}

// Mails have English names of days and months, whatever the user's language is.
QByteArray DateOfMail()
{
    return QDateTime::currentDateTime().toString(Qt::RFC2822Date).toLatin1();
}

}

QByteArray MailHead(const MailAddresses& addresses, const QString& program)
{
    const QByteArray host = addresses.from.section(u'@', -1).toUtf8();
    // Line breaks in the program's name become spaces, or the rest of it would begin a header line
    // of its own.
    return "Date: " + DateOfMail() + "\r\nMessage-ID: <" + RandomName() + '@' + host + ">\r\nFrom: <"
        + addresses.from.toUtf8() + ">\r\nTo: <" + addresses.to.toUtf8()
        + ">\r\nSubject: DICOM images\r\nX-Mailer: " + program.simplified().toLatin1()
        + "\r\nMIME-Version: 1.0\r\n";
}

// Base64 has no underscore, so the boundary can't turn up inside an encoded image.
TMailFile::TMailFile()
    : m_path(GetTempFileNameIn(GetApplication()->GetTempDir(), QStringLiteral("Mail*.~dcm")))
    , m_boundary("=_" + RandomName())
    , m_file(m_path)
{
    if (!m_file.open(QFile::WriteOnly))
        throw EInOutError(QStringLiteral("Can't write the file %1: %2").arg(m_path, m_file.errorString()));
}

TMailFile::~TMailFile()
{
    m_file.remove();
}

// For 100 bytes: 2 lines, 300 + 102 / 3 * 4 + 2 * 2 = 440.
qint64 TMailFile::SizeInMail(qint64 size)
{
    const qint64 lines = (size + kBytesOfLine - 1) / kBytesOfLine;
    return kHeadOfPart + (size + 2) / 3 * 4 + lines * 2;
}

void TMailFile::Write(const QByteArray& bytes)
{
    if (!WriteWhole(m_file, bytes))
        throw EInOutError(QStringLiteral("Can't write the file %1: %2").arg(m_path, m_file.errorString()));
}

// Leaves the head of the part open: the caller adds the blank line that ends it.
void TMailFile::BeginPart(const QByteArray& type)
{
    Write("--" + m_boundary + "\r\nContent-Type: " + type + "\r\n");
}

void TMailFile::AddImage(const QString& file, int number)
{
    QFile image(file);
    // Comes before the first Write, so that a missing file leaves the mail as it was.
    if (!image.open(QFile::ReadOnly))
        throw EAbort(QStringLiteral("Could not open File %1!").arg(file));
    if (!std::exchange(m_hasParts, true))
        Write("Content-Type: multipart/mixed; boundary=\"" + m_boundary + "\"\r\n\r\n");
    const QByteArray name = 'I' + QByteArray::number(number).rightJustified(7, '0');
    BeginPart("application/dicom; id=\"" + name + "\"; name=\"" + name + ".dcm\"");
    Write("Content-Transfer-Encoding: base64\r\n\r\n");
    while (!image.atEnd()) {
        const QByteArray bytes = image.read(kBytesOfLine * kLines);
        // Not at the end and yet nothing read is an error; without this the loop would go on
        // forever.
        if (bytes.isEmpty())
            throw EInOutError(QStringLiteral("Can't read the file %1: %2").arg(file, image.errorString()));
        QByteArray lines;
        lines.reserve(SizeInMail(bytes.size()));
        // 57 is a multiple of 3, so lines encoded one by one join without padding between them.
        for (qsizetype i = 0; i < bytes.size(); i += kBytesOfLine)
            lines += QByteArrayView(bytes)
                         .sliced(i, std::min<qsizetype>(kBytesOfLine, bytes.size() - i))
                         .toByteArray()
                         .toBase64()
                + "\r\n";
        Write(lines);
    }
}

void TMailFile::End()
{
    Write("--" + m_boundary + "--\r\n");
    // The file stays open while others read it by its path: what is still buffered would be
    // missing there.
    if (!m_file.flush())
        throw EInOutError(QStringLiteral("Can't write the file %1: %2").arg(m_path, m_file.errorString()));
}

void TMailFile::AddEncrypted(const QString& file)
{
    QFile message(file);
    if (!message.open(QFile::ReadOnly))
        throw EInOutError(QStringLiteral("Can't read the file %1: %2").arg(file, message.errorString()));
    Write("Content-Type: multipart/encrypted; protocol=\"application/pgp-encrypted\"; boundary=\""
        + m_boundary + "\"\r\n\r\n");
    BeginPart("application/pgp-encrypted");
    Write("\r\nVersion: 1\r\n");
    BeginPart("application/octet-stream; name=\"encrypted.asc\"");
    Write("\r\n");
    while (!message.atEnd())
        Write(message.readLine().trimmed() + "\r\n");
    End();
}
