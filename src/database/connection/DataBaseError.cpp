/*
 * Gives EStoreBusy its text; with code 0, IsConflict() stays false.
 */
#include "database/connection/DataBaseError.h"

#include "database/DatabaseTexts.h"
#include "foundation/texts/Texts.h"

EStoreBusy::EStoreBusy()
    : EDataBaseError(Text(text::StoreBusy))
{
}
