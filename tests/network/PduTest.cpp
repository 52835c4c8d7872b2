/*
 * Checks how PDUs are built and parsed, in memory and without a connection. Proposal holds what a
 * caller asks for and Acceptance what a peer answers to it; tests change one detail of these and
 * look at the outcome. AnswerTo sends an answer through BuildAssociate, ParseAssociate and
 * TakeAssociateAccept, so building and reading are tried together. Damaged input must end in an
 * EPDUException.
 */
#include "network/upperlayer/Pdu.h"

#include "foundation/dicom/TransferSyntax.h"

namespace {

const QString kCT = QStringLiteral("1.2.840.10008.5.1.4.1.1.2");
const QString kImplicit = QLatin1String(syntax::ImplicitLittleEndian);

// Two contexts with the ids 1 and 3: the first offers two syntaxes, the second asks for both
// roles.
TAssociateServiceParameters Proposal()
{
    TAssociateServiceParameters parameters;
    parameters.node = {"WS1", "STORESCP", "localhost", 104};
    parameters.requested = {{1, ContextResult::Accepted, kCT, {kImplicit, "1.2.840.10008.1.2.1"}},
        {3, ContextResult::Accepted, "1.2.3", {kImplicit}, {}, ContextRole::Both}};
    return parameters;
}

// What a peer makes of the proposal.
AssociatePDU Acceptance()
{
    AssociatePDU pdu = MakeAssociateAccept(Proposal());
    for (PresentationContext& context : pdu.contexts)
        context.acceptedSyntax = kImplicit;
    return pdu;
}

// BuildAssociate puts the head in front, while ParseAssociate wants only what follows it.
QByteArray BodyOf(const QByteArray& pdu)
{
    return pdu.sliced(PDUHead::kSize);
}

// Turns a refusal into its condition, so that tests can compare it; an exception of another type
// passes through. What was agreed is left in the parameters.
Condition AnswerTo(const AssociatePDU& pdu, TAssociateServiceParameters& parameters)
{
    try {
        TakeAssociateAccept(ParseAssociate(pdu.type, BodyOf(BuildAssociate(pdu))), parameters);
        return Condition::Normal;
    } catch (const EPDUException& fault) {
        return fault.GetCondition();
    }
}

}

TEST(Pdu, ARequestHasTheLayoutOfTheStandard)
{
    TAssociateServiceParameters parameters = Proposal();
    // One context with one syntax keeps the expected bytes short enough to write out.
    parameters.requested.resize(1);
    parameters.requested[0].proposedSyntaxes = {kImplicit};
    const QByteArray bytes = BuildAssociate(MakeAssociateRequest(parameters));

    // The length 0xdd is 221, and with the 6 bytes of the head the PDU has 227: the 74 up to the
    // items and the 153 compared below.
    EXPECT_EQ(bytes.first(10).toHex(), QByteArray("0100000000dd00010000"));
    EXPECT_EQ(bytes.sliced(10, 32), "STORESCP        WS1             ");
    EXPECT_EQ(bytes.sliced(42, 32), QByteArray(32, '\0'));
    // The size is given because the text has zeros inside, at the first of which it would
    // otherwise end. The literals are split behind the lengths since a digit that follows would be
    // read as part of the hexadecimal escape.
    EXPECT_EQ(bytes.sliced(74),
        QByteArray("\x10\0\0\x15"
                   "1.2.840.10008.3.1.1.1"
                   "\x20\0\0\x36\1\0\0\0"
                   "\x30\0\0\x19"
                   "1.2.840.10008.5.1.4.1.1.2"
                   "\x40\0\0\x11"
                   "1.2.840.10008.1.2"
                   "\x50\0\0\x42"
                   "\x51\0\0\4\0\1\0\0"
                   "\x52\0\0\x22"
                   "1.3.6.1.4.1.77417.20030101.5.0.0.0"
                   "\x55\0\0\x10"
                   "KESTRIVODICOM3V5",
            153));

    // Some callers leave anything in the byte that holds the result in an answer.
    QByteArray careless = BodyOf(bytes);
    // Byte 99 of the body is byte 105 of the PDU. The context item begins at 74 + 25 = 99, behind
    // the first item; its own head takes 4 bytes, and the result is 2 behind the id at 103.
    careless[99] = '\xff';
    EXPECT_EQ(
        ParseAssociate(PDUType::AssociateRequest, careless).contexts[0].result, ContextResult::Accepted);
}

TEST(Pdu, AnAnswerSettlesTheContexts)
{
    TAssociateServiceParameters parameters = Proposal();
    AssociatePDU answer = Acceptance();
    answer.contexts.push_back({99, ContextResult::Accepted, kCT, {}, kImplicit}); // nobody asked for it
    // This refuses the context with id 3. With the unrequested 99 left out as well, only id 1
    // remains accepted.
    answer.contexts[1].result = ContextResult::UnknownAbstractSyntax;
    answer.maximumLength = 0;
    ASSERT_EQ(AnswerTo(answer, parameters), Condition::Normal);
    ASSERT_EQ(parameters.accepted.size(), 1U);
    EXPECT_EQ(parameters.FindAcceptedContext(kCT)->id, 1);
    EXPECT_EQ(parameters.FindAcceptedContext(kCT)->acceptedSyntax, kImplicit);
    // An announced 0 sets no limit and is replaced by 0x100000, a finite size to work with.
    EXPECT_EQ(parameters.peerMaximumPDU, 0x100000U);

    // 3 bytes couldn't hold even the 6 that stand in front of the data of a piece.
    answer.maximumLength = 3;
    EXPECT_EQ(AnswerTo(answer, parameters), Condition::IllFormedPDU);
    // The maximum is made valid again so that the version is the only thing wrong.
    answer.maximumLength = 16384;
    answer.protocolVersion = 2;
    EXPECT_EQ(AnswerTo(answer, parameters), Condition::UnsupportedProtocol);
}

// Whatever byte is wrong or missing, the answer is read or refused, and nothing beside it is touched.
TEST(Pdu, DamagedAnswersAreReadSafely)
{
    const QByteArray whole = BodyOf(BuildAssociate(Acceptance()));
    int refused = 0;
    // Only EPDUException is caught here, so an exception of another type fails the test.
    const auto read = [&](const QByteArray& body) {
        // On the heap, without a zero behind it, so that the address sanitizer sees the end.
        const std::vector<char> bytes(body.begin(), body.end());
        TAssociateServiceParameters parameters = Proposal();
        try {
            TakeAssociateAccept(ParseAssociate(PDUType::AssociateAccept, QByteArrayView(bytes)), parameters);
        } catch (const EPDUException&) {
            ++refused;
        }
    };
    // Each position gets four trials: the answer cut off before it, and three wrong values in it.
    // Some of these equal the byte already there and change nothing, so not every trial can be
    // refused.
    for (qsizetype i = 0; i < whole.size(); ++i) {
        read(whole.first(i));
        for (const char wrong : {'\0', '\x7F', '\xFF'}) {
            QByteArray damaged = whole;
            damaged[i] = wrong;
            read(damaged);
        }
    }
    // Guards against a parser that simply accepts everything.
    EXPECT_GT(refused, whole.size() / 2);
}

TEST(Pdu, PiecesOfDataAreFoundByTheirLengths)
{
    // The length of a piece counts its context and flags: 4 is 2 + 2 bytes of content, 3 is 2 + 1.
    // The flags 03 mean a command and its last piece, 00 means data with more to come.
    const QByteArray two = QByteArray::fromHex("00000004"
                                               "0103"
                                               "aabb"
                                               "00000003"
                                               "0500"
                                               "cc");
    const std::vector<PDV> pdvs = IndexPDVs(two);
    ASSERT_EQ(pdvs.size(), 2U);
    EXPECT_EQ(pdvs[0].contextID, 1);
    EXPECT_TRUE(!pdvs[0].isData && pdvs[0].isLast);
    EXPECT_EQ(pdvs[0].bytes, QByteArray::fromHex("aabb"));
    EXPECT_TRUE(pdvs[1].isData && !pdvs[1].isLast);
    EXPECT_EQ(pdvs[1].bytes, QByteArray("\xcc"));

    // In turn: one byte fewer than announced, a length without room for the flags, a length
    // without room for anything, a length that would overflow if added to a position in 32 bits,
    // and input shorter than the length field itself.
    for (const char* wrong : {"00000004"
                              "0103"
                              "aa",
             "00000001"
             "01",
             "00000000",
             "ffffffff"
             "0103"
             "aabb",
             "0000"})
        EXPECT_THROW(IndexPDVs(QByteArray::fromHex(wrong)), EPDUException) << wrong;
}

TEST(Pdu, PiecesAreEvenAndNeverHuge)
{
    struct Case
    {
        std::uint32_t maximum;
        std::uint32_t size;
    };
    // The 6 bytes in front of the data go off first: 16 - 6 = 10 and 16384 - 6 = 16378. 65535 - 6
    // = 65529 is odd and becomes 65528. The largest maximum is held to 1 MiB.
    for (const Case& c : {Case{16, 10}, {16384, 16378}, {65535, 65528}, {0xFFFFFFFF, 1024 * 1024}})
        EXPECT_EQ(FragmentSize(c.maximum), c.size) << c.maximum;
}
