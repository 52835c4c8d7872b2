/*
 * Packs the images for one station into mails below a size limit and offers each mail to the
 * user's accounts in turn. Send passes the images to Add, which calls SendMail when the next one
 * wouldn't fit, and Send calls it once more for the rest. SendMail closes the mail, encrypts it
 * when there is a key, and leaves the delivery to Give. The members m_mail, m_images and m_size
 * describe the mail in progress and have to be reset together.
 */
#include "routing/mail/MailSender.h"
#include "routing/RoutingTexts.h"
#include "routing/anonymous/Anonymizer.h"

#include "data/codecs/FrameCodec.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "frame/config/ConfigPaths.h"
#include "frame/config/exchange/ViewerMailSetup.h"
#include "routing/mail/MailFile.h"

#include <QFileInfo>

namespace {

constexpr qint64 kMegabyte = 1 << 20;

QString Megabytes(qint64 size)
{
    return QLocale().toString(double(size) / kMegabyte, 'f', 1);
}

// A folder that was set by an installation on another system is of no use here.
QString OwnFolder(const QString& folder)
{
    return IsForeignPath(folder) ? QString() : folder;
}

// Archives compress images in a way that nobody else can read, and no answer to a mail would say so.
bool HasOwnCompression(const QString& fileName)
{
    TDicomObject image;
    image.LoadFromFile(fileName);
    return image.GetTransferSyntax() == QLatin1String(syntax::PrivateBzip);
}

// An empty result means that the mail goes out unencrypted. A station with an encryption but no
// key raises instead, so that its images don't leave as plain text.
QString KeyOf(const TServerEntryDB& station)
{
    if (station.HasUnusedKey())
        throw EAbort(Text(text::KeyUnused).arg(station.description));
    const bool isPlain = station.encryption.isEmpty() && station.pgpKey.isEmpty();
    if (isPlain || station.encryption == QLatin1String("none"))
        return {};
    if (station.pgpKey.trimmed().isEmpty())
        throw EAbort(Text(text::KeyMissing).arg(station.description));
    return station.pgpKey.trimmed();
}

// With standard ports SSL goes before STARTTLS when an account has both set.
int PortOf(const TMailAccount& account)
{
    if (!MailSetup().UseStandardPorts)
        return account.Port.Get().toInt();
    return account.UseSSL ? 465 : (account.UseStartTLS ? 587 : 25);
}

}

TMailSender::TMailSender(
    const TServerEntryDB& station, const JobProtocol& protocol, const QString& anonymizerKey)
    : m_address(station.email.trimmed())
    , m_key(KeyOf(station))
    , m_form(FormOf(protocol, anonymizerKey))
    , m_program(MailSetup().Xmailer)
    , m_largestMail(MailSetup().MaxMailSizeInMB * kMegabyte)
{
    if (!IsMailAddress(m_address))
        throw EAbort(Text(text::MailAddressInvalid).arg(m_address));
    TViewerMailSetup& setup = MailSetup();
    m_gnuPG = {OwnFolder(setup.GnuPGPath), OwnFolder(setup.GnuPGKeyRingPath), setup.GnuPGPassphrase};
    // Accounts that are inactive or incomplete are passed over, but a wrong address or an
    // unreadable password in one of the others raises, even if a further account would do. Their
    // order here is the order in which Give tries them.
    for (const TMailAccount& account : setup.Senders) {
        if (!account.Active || !account.IsComplete())
            continue;
        if (!IsMailAddress(account.Address))
            throw EAbort(Text(text::MailAddressInvalid).arg(account.Address));
        if (TMailAccount::IsUnreadable(account.Password))
            throw EAbort(Text(text::MailPasswordUnreadable).arg(account.Address));
        m_accounts.push_back({account.Address,
            {account.Host, PortOf(account), account.UserName, account.Password, account.UseSSL,
                account.UseStartTLS, account.RootCertificate}});
    }
    if (m_accounts.empty())
        throw EAbort(Text(text::NoMailAccount));
    // The passphrase matters only with a key: without one gpg isn't called.
    if (!m_key.isEmpty() && TMailAccount::IsUnreadable(m_gnuPG.passphrase))
        throw EAbort(Text(text::MailPasswordUnreadable).arg(Text(text::Passphrase)));
}

TMailSender::~TMailSender() = default;

// An image that fails is noted and the next one follows. After a stop, or once no server has
// answered, the mail in progress isn't sent. Add calls this function again for images that have
// lost their mail.
void TMailSender::Send(std::span<const JobImage> images, const std::stop_token& stop)
{
    for (const JobImage& image : images) {
        if (stop.stop_requested() || m_isNodeLost)
            return;
        try {
            Add(image, stop);
        } catch (const ENeverAnonymous&) {
            m_leftOut.push_back(image);
        } catch (const std::exception&) {
            NoteFailure(image);
        }
    }
    if (!stop.stop_requested() && !m_isNodeLost)
        SendMail(stop);
}

void TMailSender::Add(const JobImage& image, const std::stop_token& stop)
{
    constexpr int kGrowth = 32; // encryption makes a mail longer by one part in so many
    CheckIdentity(image);
    OutgoingForm form = FormFor(image, m_form);
    // The image is loaded for this check only if the form names no syntax of its own.
    if (form.transferSyntax.isEmpty() && HasOwnCompression(image.path))
        form.transferSyntax = QLatin1String(syntax::ExplicitLittleEndian);
    // Lives until the function ends, because AddImage still has to read from its path.
    const std::optional<TOutgoingCopy> copy =
        form.IsAsStored() ? std::nullopt : std::optional<TOutgoingCopy>(std::in_place, image.path, form);
    const QString file = copy ? copy->GetPath() : image.path;
    qint64 size = TMailFile::SizeInMail(QFileInfo(file).size());
    // With a limit of 10 MB (10485760), an image of 7500000 bytes takes 10263458 in a mail and
    // fits. Encrypted it counts 320733 more, 10584191 in all, and is refused.
    size += m_key.isEmpty() ? 0 : size / kGrowth;
    if (size > m_largestMail)
        throw EAbort(Text(text::MailTooLarge).arg(Megabytes(size), Megabytes(m_largestMail)));
    // SendMail sets m_size to 0, so this image begins a new mail. It can also find that no server
    // answers, hence the check behind it.
    if (m_size + size > m_largestMail)
        SendMail(stop);
    if (m_isNodeLost)
        return;
    if (!m_mail)
        m_mail = std::make_unique<TMailFile>();
    try {
        // The number runs on from mail to mail, so names of images don't repeat at the receiver.
        m_mail->AddImage(file, ++m_number);
    } catch (const std::exception&) { // half of the image may be in the mail: the others go in a new one
        m_mail.reset();
        m_size = 0;
        // The images before this one were in the dropped mail and go through Send again. The list
        // is emptied first, since Add appends to m_images while Send walks through its images. The
        // failed image isn't among them, so each repetition has fewer; it is reported by the
        // throw.
        Send(std::exchange(m_images, {}), stop);
        throw;
    }
    m_size += size;
    m_images.push_back(image);
}

// The mail and its list move to local variables first: whatever fails below, the next image finds
// a clean start, and the temporary file is deleted on return.
void TMailSender::SendMail(const std::stop_token& stop)
{
    const std::unique_ptr<TMailFile> mail = std::move(m_mail);
    const std::vector<JobImage> images = std::exchange(m_images, {});
    m_size = 0;
    if (!mail)
        return;
    bool isTaken = false;
    try {
        mail->End();
        if (m_key.isEmpty()) {
            isTaken = Give(mail->GetPath(), stop);
        } else {
            // Serves only as a temporary file whose content gpg replaces, and which is deleted
            // with the object.
            const TMailFile text;
            EncryptForKey(mail->GetPath(), text.GetPath(), m_key, m_gnuPG, stop);
            TMailFile encrypted;
            encrypted.AddEncrypted(text.GetPath());
            isTaken = Give(encrypted.GetPath(), stop);
        }
    } catch (const EInOutError& error) {
        // Trouble with files is noted but doesn't count the images as hopeless, unlike other
        // exceptions such as those of gpg.
        NoteError(error.Message());
    } catch (const Exception& error) {
        m_hopeless += stop.stop_requested() ? 0 : int(images.size());
        NoteError(error.Message());
    }
    // Stands outside the try block, so that an exception from onSent isn't taken for a mail that
    // failed.
    if (isTaken)
        onSent(images);
}

// The first account whose server takes the mail ends the search. The head is made anew for each,
// as it names the sender.
bool TMailSender::Give(const QString& file, const std::stop_token& stop)
{
    bool isAnswered = false;
    for (const Account& account : m_accounts) {
        const MailAddresses addresses{account.address, m_address};
        const MailResult result =
            GiveMail(MailHead(addresses, m_program), file, addresses, account.server, mayLeave, stop);
        if (result.isTaken)
            return true;
        // Returns before m_isNodeLost is set: a stop says nothing about the servers.
        if (stop.stop_requested())
            return false;
        isAnswered |= result.isAnswered;
        LogWarning(QStringLiteral("E-mail"), account.server.host + QStringLiteral(": ") + result.error);
        NoteError(account.server.host + QStringLiteral(": ") + result.error);
    }
    // One answer is enough, even a refusal: if the first server is silent and the second declines,
    // later mails are still tried.
    m_isNodeLost = !isAnswered;
    return false;
}

// The host of a mail job holds the e-mail address. Titles may differ in case, addresses may not,
// and the first match wins.
TServerEntryDB FindMailStation(const TSendJob& job)
{
    for (const TServerEntryDB& station : LoadStations())
        if (station.protocol == StationProtocol::DicomEmail && station.email.trimmed() == job.host.trimmed()
            && station.aeTitle.trimmed().compare(job.aeTitle.trimmed(), Qt::CaseInsensitive) == 0)
            return station;
    throw EAbort(Text(text::MailStationGone).arg(job.aeTitle, job.host));
}
