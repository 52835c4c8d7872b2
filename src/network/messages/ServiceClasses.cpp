/*
 * Decides whether a command may be used with a SOP class. IsCommandPermitted first asks
 * IsStorageClass, since storage classes take nothing but the store command, and otherwise searches
 * kServices for the class and tests its mask against the bit that RequestBit gives for the
 * command. A class found in neither place passes with any command. All of it works on constants,
 * so calls share no changing state.
 */
#include "network/messages/ServiceClasses.h"

#include <algorithm>

namespace {

// The dot at the end counts: what follows it is compared with the table, whose entries begin
// without one.
const QString kStandardRoot = QStringLiteral("1.2.840.10008.");

// One bit each, so that a row can join several with |.
enum Requests : unsigned
{
    Echo = 1 << 0,
    Find = 1 << 1,
    Move = 1 << 2,
    Get = 1 << 3,
    Cancel = 1 << 4,
    NCreate = 1 << 5,
    NGet = 1 << 6,
    NSet = 1 << 7,
    NAction = 1 << 8,
    NDelete = 1 << 9,
    EventReport = 1 << 10,
    Store = 1 << 11
};

// Clears the response bit first, so that a response is judged like its request: 0x8001 becomes
// 0x0001 and gives Store.
unsigned RequestBit(CommandField field)
{
    switch (CommandField(std::uint16_t(field) & ~kResponseBit)) {
    case CommandField::EchoRequest:
        return Echo;
    case CommandField::FindRequest:
        return Find;
    case CommandField::MoveRequest:
        return Move;
    case CommandField::GetRequest:
        return Get;
    case CommandField::CancelRequest:
        return Cancel;
    case CommandField::NCreateRequest:
        return NCreate;
    case CommandField::NGetRequest:
        return NGet;
    case CommandField::NSetRequest:
        return NSet;
    case CommandField::NActionRequest:
        return NAction;
    case CommandField::NDeleteRequest:
        return NDelete;
    case CommandField::EventReportRequest:
        return EventReport;
    case CommandField::StoreRequest:
        return Store;
    }
    // Zero fits no mask, so such a field is refused for storage and listed classes.
    return 0;
}

// What a service takes, by its SOP class behind the root of the standard. Storage isn't among them.
struct ServiceRow
{
    const char* sopClass;
    unsigned requests;
};
// clang-format off
constexpr ServiceRow kServices[] = {
    {"1.1", Echo},
    {"5.1.4.1.2.1.1", Find | Cancel},
    {"5.1.4.1.2.2.1", Find | Cancel},
    {"5.1.4.1.2.3.1", Find | Cancel},
    {"5.1.4.31", Find | Cancel},
    {"5.1.4.1.2.1.2", Move | Cancel},
    {"5.1.4.1.2.2.2", Move | Cancel},
    {"5.1.4.1.2.3.2", Move | Cancel},
    {"5.1.4.1.2.1.3", Get | Cancel},
    {"5.1.4.1.2.2.3", Get | Cancel},
    {"5.1.4.1.2.3.3", Get | Cancel},
    {"3.1.2.1.1", NGet | EventReport},
    {"3.1.2.5.1", NGet | EventReport},
    {"5.1.1.14", NGet | EventReport},
    {"5.1.1.16", NGet | EventReport},
    {"3.1.2.2.1", NGet | NSet | EventReport},
    {"3.1.2.1.4", NGet | NSet | EventReport},
    {"3.1.2.3.1", NGet | NSet | EventReport},
    {"3.1.2.6.1", NGet | NSet | EventReport},
    {"3.1.2.5.4", NGet | NSet | EventReport},
    {"3.1.2.3.2", NCreate | NGet | NSet},
    {"3.1.2.5.5", NCreate | NGet | NSet | EventReport},
    {"5.1.1.9", NCreate | NGet | NSet | NAction | NDelete | EventReport},
    {"5.1.1.18", NCreate | NGet | NSet | NAction | NDelete | EventReport},
    {"5.1.1.9.1", NCreate | NGet | NSet | NAction | NDelete | EventReport},
    {"5.1.1.18.1", NCreate | NGet | NSet | NAction | NDelete | EventReport},
    {"5.1.1.1", NCreate | NSet | NAction | NDelete},
    {"5.1.1.2", NCreate | NSet | NAction | NDelete},
    {"5.1.1.4", NSet},
    {"5.1.1.4.1", NSet},
    {"5.1.1.4.2", NSet},
    {"5.1.1.15", NSet},
    {"5.1.1.22", NCreate | NSet | NDelete},
    {"5.1.1.24", NCreate | NSet | NDelete},
    {"1.20.1", NAction | EventReport},
    {"3.1.2.3.3", NCreate | NSet},
};
// clang-format on

}

bool IsStorageClass(const QString& sopClassUID)
{
    if (!sopClassUID.startsWith(kStandardRoot))
        return false;
    const QStringView name = QStringView(sopClassUID).sliced(kStandardRoot.size());
    // The prefix keeps its last dot, or 5.1.4.1.10 would pass too. The other three must match
    // whole.
    return name.startsWith(QLatin1String("5.1.4.1.1.")) || name == QLatin1String("5.1.1.27")
        || name == QLatin1String("5.1.1.29") || name == QLatin1String("5.1.1.30");
}

bool IsCommandPermitted(const QString& sopClassUID, CommandField field)
{
    // Must come before the search: storage classes have no row, and would pass as unknown with
    // every command.
    if (IsStorageClass(sopClassUID))
        return RequestBit(field) == Store;
    const auto* row = std::ranges::find_if(kServices, [&](const ServiceRow& service) {
        return sopClassUID == kStandardRoot + QLatin1String(service.sopClass);
    });
    // For 5.1.4.1.2.1.1 the mask is 2 | 16 = 18, so a find (2) passes and a move (4) doesn't.
    return row == std::end(kServices) || (RequestBit(field) & row->requests) != 0;
}
