/*
 * Talks to a film printer over one DICOM association. The constructor opens it and finds out which
 * print classes the printer accepts. Print creates a film session, its film boxes and their images
 * and then asks for the film; Listen collects what the printer reports about it later. Requests go
 * through Ask, which waits for the matching answer before the next one is sent, and Demand, which
 * also raises on a refusal. Events may arrive during such a wait: they are answered at once and
 * kept in m_progress by job. After a broken connection m_isBroken keeps further requests from
 * being sent.
 */
#include "print/film/PrintAssociation.h"

#include "foundation/texts/Texts.h"
#include "network/services/OpenAssociation.h"
#include "network/upperlayer/ProtocolTrace.h"
#include "print/PrintTexts.h"

#include <QScopeGuard>

using namespace std::chrono_literals;

namespace {

// DICOM allows no longer AE titles, so LinkOf cuts both to this length.
constexpr int kLongestTitle = 16;
// Some printers answer a print request only when the film is out.
constexpr std::chrono::seconds kAnswerLimit = 90s;

constexpr char kFilmSessionClass[] = "1.2.840.10008.5.1.1.1";
constexpr char kFilmBoxClass[] = "1.2.840.10008.5.1.1.2";
constexpr char kPrinterClass[] = "1.2.840.10008.5.1.1.16";
// DICOM gives the printer object this fixed UID, so its status can be asked for without creating
// anything.
constexpr char kPrinterInstance[] = "1.2.840.10008.5.1.1.17";
constexpr char kGrayscaleImageBoxClass[] = "1.2.840.10008.5.1.1.4";
constexpr char kColorImageBoxClass[] = "1.2.840.10008.5.1.1.4.1";

// The words by which the protocol of a printer names what a request works on.
constexpr std::pair<const char*, const char*> kTargetNames[] = {{kPrinterClass, "Printer"},
    {kFilmSessionClass, "FilmSession"}, {kFilmBoxClass, "FilmBox"}, {kGrayscaleImageBoxClass, "ImageBox"},
    {kColorImageBoxClass, "ImageBox"}, {kAnnotationBoxClass, "AnnotationBox"},
    {kPresentationLutClass, "PresentationLUT"}};

// The settings that the user can choose, with their captions.
constexpr std::pair<DicomTag, text::Number> kSettings[] = {{tag::NumberOfCopies, text::Copies},
    {tag::PrintPriority, text::Priority}, {tag::MediumType, text::FilmMedium},
    {tag::FilmDestination, text::FilmDestination}, {tag::ImageDisplayFormat, text::PrintFormat},
    {tag::FilmOrientation, text::FilmOrientation}, {tag::FilmSizeID, text::FilmSizes},
    {tag::MagnificationType, text::Magnification}, {tag::BorderDensity, text::BorderDensity},
    {tag::EmptyImageDensity, text::EmptyImageDensity}, {tag::MinDensity, text::SmallestDensity},
    {tag::MaxDensity, text::LargestDensity}, {tag::Trim, text::Trim}, {tag::Polarity, text::Polarity},
    {tag::RequestedImageSize, text::PrintTrueSize}};
// Every printer takes these settings.
constexpr DicomTag kBasicSettings[] = {tag::NumberOfCopies, tag::ImageDisplayFormat, tag::FilmOrientation};

// "Medium PAPER, Destination BIN_1"
template <class Filter> QString SettingsText(const TDataset& data, Filter isMeant)
{
    // The order is that of kSettings, not of the data set. When nothing fits the result is empty,
    // which ExplainRefusal takes as a sign that the printer has named no setting.
    QStringList settings;
    for (const auto& [tag, name] : kSettings) {
        if (!isMeant(tag) || !data.HasValue(tag))
            continue;
        const bool isNumber = tag == tag::MinDensity || tag == tag::MaxDensity;
        settings << Text(name) + u' ' + (isNumber ? QString::number(data.GetInt(tag)) : data.GetString(tag));
    }
    return settings.join(QStringLiteral(", "));
}

// What the printer has done to the images; empty for what can't be seen on the film.
QString WarningText(std::uint16_t status)
{
    switch (status) {
    case 0xB604:
    case 0xB60A:
        return Text(text::FilmImagesSmaller);
    case 0xB609:
        return Text(text::FilmImagesCut);
    // Empty doesn't mean that the request failed: Demand accepts such a status and only writes its
    // code to the trace.
    default:
        return {};
    }
}

void CopyElements(const TDataset& from, TDataset& to, std::initializer_list<DicomTag> tags)
{
    // An element that the source lacks stays absent in the target; it isn't added empty.
    for (const DicomTag tag : tags)
        if (const TElement* element = from.Find(tag))
            to.Put(element->Clone());
}

// Adds a sequence whose item names an object of the printer.
void AddReference(TDataset& data, DicomTag sequence, const char* sopClass, const QString& instance)
{
    TDataset& item = data.MakeSequence(sequence).Add();
    item.SetString(tag::ReferencedSOPClassUID, QLatin1String(sopClass));
    item.SetString(tag::ReferencedSOPInstanceUID, instance);
}

bool IsColor(const TImageBox& image)
{
    // Without this element the image counts as grey.
    return image.data->GetInt(tag::SamplesPerPixel, 1) > 1;
}

QByteArray ToGray(const QByteArray& colors)
{
    // The weights add up to 256, so the shift by 8 divides by their sum and the result stays
    // within a byte: white gives 255 again, pure red 255 * 77 >> 8 = 76. The bytes are read as
    // unsigned, since a signed char would make bright values negative.
    QByteArray grays(colors.size() / 3, Qt::Uninitialized);
    const auto* color = reinterpret_cast<const std::uint8_t*>(colors.constData());
    for (char& gray : grays) {
        gray = static_cast<char>((77 * color[0] + 151 * color[1] + 28 * color[2]) >> 8);
        color += 3;
    }
    return grays;
}

QByteArray ToColor(const QByteArray& grays)
{
    QByteArray colors(grays.size() * 3, Qt::Uninitialized);
    char* color = colors.data();
    for (const char gray : grays)
        color = std::fill_n(color, 3, gray);
    return colors;
}

// Printers take all red values first, then all green ones, then all blue ones.
QByteArray ByPlane(const QByteArray& colors)
{
    // The bytes 1 2 3 4 5 6 of two pixels become 1 4 2 5 3 6. SendImage announces this order with
    // PlanarConfiguration 1; the two must be changed together.
    const qsizetype count = colors.size() / 3;
    QByteArray planes(count * 3, Qt::Uninitialized);
    char* value = planes.data();
    for (int part = 0; part < 3; ++part)
        for (qsizetype i = 0; i < count; ++i)
            *value++ = colors[i * 3 + part];
    return planes;
}

PrintJobState StateOf(int eventType, PrintJobState unknown)
{
    constexpr PrintJobState kStates[] = {
        PrintJobState::Pending, PrintJobState::Printing, PrintJobState::Done, PrintJobState::Failed};
    // Type 1 is the first state and type 4 the last. Another number leaves the job in the state it
    // had, so an unknown event can't set it back.
    return eventType >= 1 && eventType <= 4 ? kStates[eventType - 1] : unknown;
}

}

PrinterLink LinkOf(const TPrintParam& params, const QString& ownAETitle)
{
    PrinterLink link{.node = {ownAETitle.left(kLongestTitle), params.aeTitle.left(kLongestTitle), params.host,
                         static_cast<std::uint16_t>(params.port)},
        .transferSyntaxes = params[PrintList::TransferSyntaxes].allowed,
        .groupLengths = params.addGroupLengths,
        .definedSequenceLengths = params.useDefinedSQLengths,
        .definedItemLengths = params.useDefinedItemLengths};
    // Only classes that are both in the program's own table and allowed for this printer are
    // requested, in the order of the table and not of the settings.
    for (const PrintList list : {PrintList::MetaSOPClasses, PrintList::OptionalSOPClasses})
        for (const QString& known : RowOf(list).Values())
            if (params[list].allowed.contains(known))
                link.sopClasses << known;
    return link;
}

bool TPrintAssociation::Answer::IsGood() const
{
    // Statuses from 0xB000 to 0xBFFF are warnings: 0xB604 passes, as the request was carried out,
    // while 0x0106 is a refusal. The 0xFFFF that ReceiveAnswer puts in for a missing status fails,
    // too.
    constexpr std::uint16_t kAttributeWarning = 0x0107;
    constexpr std::uint16_t kValueWarning = 0x0116;
    return status == 0 || status == kAttributeWarning || status == kValueWarning
        || (status & 0xF000) == 0xB000;
}

TPrintAssociation::TPrintAssociation(const PrinterLink& link, std::stop_token stop, TraceEvent onTrace)
    : m_link(link)
    , m_onTrace(std::move(onTrace))
    , m_services(kAnswerLimit, std::move(stop))
{
    // Node, trace and service classes must be set before OpenAssociation, which negotiates with
    // them.
    m_services.Parameters().node = link.node;
    m_services.Parameters().maximumPDU = 16384;
    if (m_onTrace)
        m_services.SetOnTrace([this](const QString&, const QString& line) { m_onTrace(line); });
    for (const QString& sopClass : link.sopClasses)
        m_services.RequestServiceClass(sopClass, link.transferSyntaxes);
    OpenAssociation(m_services);
    // This choice serves requests made before the first job, such as the status query.
    // ChooseContext makes it anew for each job.
    m_context = QLatin1String(IsAccepted(kGrayscalePrintClass) ? kGrayscalePrintClass : kColorPrintClass);
    if (!IsAccepted(kGrayscalePrintClass) && !IsAccepted(kColorPrintClass))
        throw EAbort(QStringLiteral("No Presentation Contexts!"));
}

TPrintAssociation::~TPrintAssociation()
{
    // After a break CloseAssociation is told that the connection no longer works.
    CloseAssociation(m_services, !m_isBroken);
}

PrinterStatus TPrintAssociation::QueryStatus()
{
    const Answer answer = Ask(CommandField::NGetRequest, {kPrinterClass, QLatin1String(kPrinterInstance)},
        nullptr, [](TDimseMessage& request) {
            request.SetAttributeIdentifiers(std::array{tag::PrinterStatus, tag::PrinterStatusInfo});
        });
    // A printer that refuses the question, or answers without a status, gives an empty result and
    // no error. Only a failing connection raises.
    if (!answer.IsGood() || !answer.data || !answer.data->Data().HasValue(tag::PrinterStatus))
        return {};
    const TDataset& data = answer.data->Data();
    return {data.GetString(tag::PrinterStatus), data.GetString(tag::PrinterStatusInfo)};
}

SentPrintJob TPrintAssociation::Print(const QString& fileName, const PrintJobContent& job)
{
    // An association can print several jobs one after the other, so what the former one left is
    // cleared first.
    m_warnings.clear();
    m_hasAskedToPrint = false;
    ChooseContext(job);
    // The request names no instance: the printer chooses the UID of the session, and the films,
    // the print request and the deletion refer to it.
    const QString session =
        Demand(CommandField::NCreateRequest, {kFilmSessionClass}, job.session.get()).instance;
    const QString table = CreateLookUpTable();
    // The guard runs after success and after an error alike. The session is deleted first because
    // its films refer to the table. Errors of Ask are caught inside, since an exception that left
    // the guard's destructor would end the program.
    const auto tidyUp = qScopeGuard([&] {
        // When this fails the printer forgets both with the association.
        try {
            if (!m_isBroken)
                Ask(CommandField::NDeleteRequest, {kFilmSessionClass, session});
            // A printer keeps the table as long as a film refers to it.
            if (!m_isBroken && !table.isEmpty())
                Ask(CommandField::NDeleteRequest,
                    {kPresentationLutClass, table, QLatin1String(kPresentationLutClass)});
        } catch (const Exception&) {
        }
    });
    // The films are complete with their images before anything is printed. The one action on the
    // session below then prints them all, so an image that is refused stops the job before any
    // film comes out.
    for (const TFilmBox& film : job.films)
        PrintFilm(fileName, film, session, table);

    constexpr int kPrint = 1;
    // Set before the request goes out: if the answer gets lost, the printer may be printing
    // already, and a failure from here on no longer means that there is no film.
    m_hasAskedToPrint = true;
    const Answer printed = Demand(CommandField::NActionRequest, {kFilmSessionClass, session}, nullptr,
        [](TDimseMessage& request) { request.Command().SetInt(tag::ActionTypeID, kPrint); });
    // Joined only now because the answer to the print request may add a warning of its own.
    const QString warning = m_warnings.join(QStringLiteral(", "));
    const TSequence* jobs = printed.data
        ? printed.data->Data().GetSequence(tag::ReferencedPrintJobSequencePullStoredPrint)
        : nullptr;
    // Without a job reference, or when the class for print jobs wasn't accepted, no progress can
    // be followed. The result then carries the warning but no job UID.
    if (!jobs || jobs->GetCount() == 0 || !IsAccepted(kPrintJobClass))
        return {.warning = warning};
    const TDataset& taken = jobs->GetItem(0);
    return {taken.GetString(tag::PrintJobID), taken.GetString(tag::ReferencedSOPInstanceUID), warning};
}

void TPrintAssociation::Listen(std::chrono::milliseconds time)
{
    const QDeadlineTimer limit(time);
    while (!limit.hasExpired()) {
        const auto received = m_services.ReceiveAnyCommand(limit);
        // Silence is normal here and ends the wait quietly. Any other lack of a message means that
        // the connection is gone.
        if (received.condition == Condition::MessageTimeout)
            return;
        if (!received.message)
            Break(QStringLiteral("The printer ended the connection."));
        // The data of a message that nobody waits for is read all the same; otherwise it would be
        // in the way of the next command.
        if (received.message->GetField() == CommandField::EventReportRequest)
            TakeEvent(*received.message, received.contextID);
        else if (received.message->HasDataSet())
            ReceiveData(received.contextID);
    }
}

TPrintAssociation::Answer TPrintAssociation::Ask(CommandField field, const Target& target, TDataset* data,
    const std::function<void(TDimseMessage&)>& complete)
{
    const QString title = CommandTitle(field).section(u' ', 0, 0);
    // The row found is used straight away, so every class that is asked for needs one in
    // kTargetNames.
    const auto name = std::ranges::find(kTargetNames, QLatin1String(target.sopClass),
        [](const auto& row) { return QLatin1String(row.first); });
    const QString step = title + QStringLiteral(" (%1) Service Code").arg(QLatin1String(name->second));
    Trace(QStringLiteral("Entering ") + step);

    // Image and film boxes go through the context of the job. Annotation boxes and look-up tables
    // are negotiated separately and name their own, and their callers test IsAccepted before they
    // ask.
    const PresentationContext* context =
        m_services.Parameters().FindAcceptedContext(target.context.isEmpty() ? m_context : target.context);
    // A request that creates an object names its class as the affected one, any other request as the
    // requested one.
    const bool isNew = field == CommandField::NCreateRequest;
    TDimseMessage request(field);
    TDataset& command = request.Command();
    const int id = m_services.GetNextMessageID();
    command.SetInt(tag::MessageID, id);
    command.SetString(
        isNew ? tag::AffectedSOPClassUID : tag::RequestedSOPClassUID, QLatin1String(target.sopClass));
    // A creation leaves the instance out, and the printer answers with the UID it has given.
    if (!isNew)
        command.SetString(tag::RequestedSOPInstanceUID, target.instance);
    if (complete)
        complete(request);
    // The command says whether a data set follows, so announcing and sending depend on the same
    // test. An empty data set counts as none.
    const bool hasData = data && data->GetCount() > 0;
    if (hasData)
        request.AnnounceDataSet();
    if (!ConditionSucceeded(m_services.SendCommand(context->id, request)))
        Break(title + QStringLiteral(" can't be sent"));
    if (hasData)
        SendDataSet(*context, *data);
    Answer answer = ReceiveAnswer(id, title);
    Trace(QStringLiteral("Leaving ") + step);
    return answer;
}

TPrintAssociation::Answer TPrintAssociation::ReceiveAnswer(int requestID, const QString& title)
{
    // The limit is for the whole wait. Events that come in between don't extend it.
    const QDeadlineTimer limit(kAnswerLimit);
    for (;;) {
        const auto received = m_services.ReceiveAnyCommand(limit);
        if (!received.message)
            Break(title + QStringLiteral(" unanswered"));
        TDimseMessage& message = *received.message;
        if (message.GetField() == CommandField::EventReportRequest) {
            TakeEvent(message, received.contextID);
            continue;
        }
        // Read before the message is judged, because data of an answer that is skipped must leave
        // the connection, too. Answers are matched by message ID, so a late one to an earlier
        // request isn't taken for this one.
        auto data = message.HasDataSet() ? ReceiveData(received.contextID) : nullptr;
        const TDataset& command = message.Command();
        if (!message.IsResponse() || command.GetInt(tag::MessageIDBeingRespondedTo) != requestID)
            continue;
        Answer answer{message.GetStatus().value_or(0xFFFF), command.GetString(tag::ErrorComment),
            command.GetString(tag::AffectedSOPInstanceUID), std::move(data)};
        // Some printers list here the attributes they object to; ExplainRefusal turns them into
        // captions.
        if (const TElement* named = command.Find(tag::AttributeIdentifierList))
            for (int i = 0; i < named->GetVM(); ++i)
                answer.attributes.push_back(named->GetTagValue(i));
        return answer;
    }
}

TPrintAssociation::Answer TPrintAssociation::Demand(CommandField field, const Target& target, TDataset* data,
    const std::function<void(TDimseMessage&)>& complete)
{
    Answer answer = Ask(field, target, data, complete);
    const QString title = CommandTitle(field).section(u' ', 0, 0);
    if (answer.IsGood()) {
        // Each text is kept once: ten images that are all made smaller give one warning. A warning
        // without a text, such as 0x0107, shows up in the trace only.
        const QString warning = WarningText(answer.status);
        if (!warning.isEmpty() && !m_warnings.contains(warning))
            m_warnings << warning;
        if (warning.isEmpty() && answer.status != 0)
            Trace(title + QString::asprintf(": %04X", unsigned(answer.status)));
        return answer;
    }
    QString reason = title + QString::asprintf(" refused: %04X", unsigned(answer.status));
    if (!answer.comment.isEmpty())
        reason += QStringLiteral(", ") + answer.comment;
    if (data)
        reason += ExplainRefusal(answer, *data);
    // A refusal leaves m_isBroken alone: the association still works, and Print can delete its
    // session.
    throw EAbort(reason);
}

// Names the settings that the printer refuses. Most printers don't tell which these are: then all come into
// question that not every printer takes.
QString TPrintAssociation::ExplainRefusal(const Answer& answer, const TDataset& sent)
{
    constexpr std::uint16_t kNoSuchAttribute = 0x0105;
    constexpr std::uint16_t kInvalidValue = 0x0106;
    // A printer can name the culprits in two ways: in the attribute list of the command, or by
    // returning them in the data set of its answer.
    const QString named = SettingsText(sent, [&](DicomTag tag) {
        return std::ranges::find(answer.attributes, tag) != answer.attributes.end()
            || (answer.data && answer.data->Data().Find(tag));
    });
    if (!named.isEmpty())
        return QStringLiteral(", ") + named;
    if (answer.status != kNoSuchAttribute && answer.status != kInvalidValue)
        return {};
    // If copies, the medium PAPER and a display format were sent and 0x0106 comes back without
    // names, only the medium is put in question.
    const QString possible = SettingsText(sent,
        [](DicomTag tag) { return std::ranges::find(kBasicSettings, tag) == std::end(kBasicSettings); });
    QString advice;
    if (!possible.isEmpty())
        advice += QStringLiteral(". ") + Text(text::SettingRefused).arg(possible);
    // The table isn't among kSettings, so it is mentioned separately.
    if (sent.Find(tag::ReferencedPresentationLUTSequence))
        advice += QStringLiteral(". ") + Text(text::TableRefused);
    return advice;
}

void TPrintAssociation::SendDataSet(const PresentationContext& context, TDataset& data)
{
    TDicomStream stream;
    WriteDataset(data, context.acceptedSyntax, stream,
        {.groupLengths = m_link.groupLengths,
            .noGroupLengths = !m_link.groupLengths,
            .undefinedSequenceLengths = !m_link.definedSequenceLengths,
            .undefinedItemLengths = !m_link.definedItemLengths});
    // Writing has left the position at the end; sending has to begin at the start.
    stream.seek(0);
    if (!ConditionSucceeded(m_services.SendDataSet(context.id, stream)))
        Break(QStringLiteral("The printer broke off"));
}

std::unique_ptr<TDicomObject> TPrintAssociation::ReceiveData(std::uint8_t contextID)
{
    const auto received = m_services.ReceiveDataSet(contextID, kAnswerLimit);
    const PresentationContext* context = m_services.Parameters().GetAcceptedContextByID(contextID);
    // Break raises, so callers never get null. The accepted syntax is needed for reading, as a
    // data set on the network has no file header that would name it.
    if (!received.stream || !context)
        Break(QStringLiteral("The printer broke off"));
    auto object = std::make_unique<TDicomObject>();
    object->LoadFromStream(*received.stream, {.transferSyntax = context->acceptedSyntax});
    return object;
}

void TPrintAssociation::TakeEvent(const TDimseMessage& event, std::uint8_t contextID)
{
    const auto data = event.HasDataSet() ? ReceiveData(contextID) : nullptr;
    const TDataset& command = event.Command();
    const QString job = command.GetString(tag::AffectedSOPInstanceUID);
    const int type = static_cast<int>(command.GetInt(tag::EventTypeID));
    if (command.GetString(tag::AffectedSOPClassUID) == QLatin1String(kPrintJobClass) && !job.isEmpty()) {
        // The entry is made even if the job is not known yet: the first event can arrive while
        // Print still waits for the answer that contains the job's UID.
        PrintJobProgress& progress = m_progress[job];
        progress.state = StateOf(type, progress.state);
        if (progress.state == PrintJobState::Failed && data)
            progress.info = data->Data().GetString(tag::ExecutionStatusInfo);
    }
    // Events of other kinds are answered with success as well, since the printer expects a
    // response to each.
    const auto response = MakeResponse(event, 0);
    response->Command().SetInt(tag::EventTypeID, type);
    if (!ConditionSucceeded(m_services.SendCommand(contextID, *response)))
        Break(QStringLiteral("The printer broke off"));
}

void TPrintAssociation::Trace(const QString& title) const
{
    if (m_onTrace)
        m_onTrace(TraceTitle(title));
}

void TPrintAssociation::Break(const QString& text)
{
    // The flag is set before raising, because the guard in Print and the destructor look at it
    // while the exception passes through.
    m_isBroken = true;
    throw EAbort(text);
}

// All images of a job are sent in one kind: printers take no grey ones in the context for colours.
void TPrintAssociation::ChooseContext(const PrintJobContent& job)
{
    const auto hasColor = [](const TFilmBox& film) { return std::ranges::any_of(film.images, IsColor); };
    // With both contexts, a single colour image sends the whole job in colour. With only one, that
    // one is used, and SendImage converts the images that don't fit.
    const bool isColor = IsAccepted(kColorPrintClass)
        && (!IsAccepted(kGrayscalePrintClass) || std::ranges::any_of(job.films, hasColor));
    m_context = QLatin1String(isColor ? kColorPrintClass : kGrayscalePrintClass);
}

// Answers the UID of the new table; it is empty when the printer takes none.
QString TPrintAssociation::CreateLookUpTable()
{
    if (!IsAccepted(kPresentationLutClass))
        return {};
    TDataset data;
    data.SetString(tag::PresentationLUTShape, QStringLiteral("IDENTITY"));
    // Ask and not Demand: a printer that refuses the table still prints, and the films are then
    // sent without a reference to it.
    const Answer answer = Ask(CommandField::NCreateRequest,
        {kPresentationLutClass, {}, QLatin1String(kPresentationLutClass)}, &data);
    return answer.IsGood() ? answer.instance : QString();
}

void TPrintAssociation::PrintFilm(
    const QString& fileName, const TFilmBox& film, const QString& session, const QString& table)
{
    // A copy, because the references added below hold only for this session, and the job itself
    // must stay as it is.
    const auto data = film.data->Clone();
    if (!IsAccepted(kAnnotationBoxClass))
        data->Remove(tag::AnnotationDisplayFormatID);
    AddReference(*data, tag::ReferencedFilmSessionSequence, kFilmSessionClass, session);
    if (!table.isEmpty())
        AddReference(*data, tag::ReferencedPresentationLUTSequence, kPresentationLutClass, table);
    const Answer answer = Demand(CommandField::NCreateRequest, {kFilmBoxClass}, data.get());
    // The answer lists the image boxes that the printer has made for the film. Without their UIDs
    // no image can be sent.
    if (!answer.data)
        throw EAbort(QStringLiteral("No Response DataSet received!"));

    SendAnnotations(film, answer.data->Data());
    const TSequence* places = answer.data->Data().GetSequence(tag::ReferencedImageBoxSequence);
    for (const TImageBox& image : film.images) {
        // Positions count from 1, the sequence from 0. On a film with four boxes position 4 is
        // item 3, and position 5 raises before its image is sent.
        const int place = static_cast<int>(image.data->GetInt(tag::ImageBoxPosition)) - 1;
        if (!places || place < 0 || place >= places->GetCount())
            throw EAbort(QStringLiteral("The film has no image box %1").arg(place + 1));
        SendImage(fileName, image, places->GetItem(place));
    }
}

// The film is printed without the texts that the printer refuses.
void TPrintAssociation::SendAnnotations(const TFilmBox& film, const TDataset& printed)
{
    const TSequence* places = printed.GetSequence(tag::ReferencedBasicAnnotationBoxSequence);
    if (!places || !IsAccepted(kAnnotationBoxClass))
        return;
    // The first text goes to the first box and so on. An empty one leaves its box blank without
    // moving the others up, and texts beyond the last box are dropped.
    for (int i = 0; i < std::min<int>(film.annotations.size(), places->GetCount()); ++i) {
        if (film.annotations[i].isEmpty())
            continue;
        TDataset data;
        data.SetInt(tag::AnnotationPosition, i + 1);
        data.SetString(tag::TextString, film.annotations[i].left(kLongestFilmText));
        // The answer isn't looked at, so a refused text doesn't stop the film; a broken connection
        // still raises.
        Ask(CommandField::NSetRequest,
            {kAnnotationBoxClass, places->GetItem(i).GetString(tag::ReferencedSOPInstanceUID),
                QLatin1String(kAnnotationBoxClass)},
            &data);
    }
}

void TPrintAssociation::SendImage(const QString& fileName, const TImageBox& image, const TDataset& place)
{
    const bool isColor = m_context == QLatin1String(kColorPrintClass);
    QByteArray pixels = ReadPixels(fileName, image);
    // Conversion comes before ByPlane, because ToColor and ToGray work with the three values of a
    // pixel side by side.
    if (isColor != IsColor(image))
        pixels = isColor ? ToColor(pixels) : ToGray(pixels);
    if (isColor)
        pixels = ByPlane(pixels);

    TDataset data;
    // Settings of the box belong to the outer data set, the description of the pixels to the item
    // of the image sequence below.
    CopyElements(*image.data, data,
        {tag::ImageBoxPosition, tag::MagnificationType, tag::SmoothingType, tag::ConfigurationInformation,
            tag::RequestedImageSize, tag::RequestedDecimateCropBehavior});
    if (!isColor)
        CopyElements(*image.data, data, {tag::Polarity});
    TDataset& sent =
        data.MakeSequence(isColor ? tag::BasicColorImageSequence : tag::BasicGrayscaleImageSequence).Add();
    CopyElements(*image.data, sent,
        {tag::Rows, tag::Columns, tag::PixelAspectRatio, tag::BitsAllocated, tag::BitsStored, tag::HighBit,
            tag::PixelRepresentation});
    // These values follow the context and not the image, whose own would be wrong after a
    // conversion.
    sent.SetInt(tag::SamplesPerPixel, isColor ? 3 : 1);
    sent.SetString(
        tag::PhotometricInterpretation, isColor ? QStringLiteral("RGB") : QStringLiteral("MONOCHROME2"));
    if (isColor)
        sent.SetInt(tag::PlanarConfiguration, 1);
    sent.Put(TElement::CreateFromData(tag::PixelData, pixels, VR::OB));
    // Unlike a text, an image that is refused fails the whole job.
    Demand(CommandField::NSetRequest,
        {isColor ? kColorImageBoxClass : kGrayscaleImageBoxClass,
            place.GetString(tag::ReferencedSOPInstanceUID)},
        &data);
}
