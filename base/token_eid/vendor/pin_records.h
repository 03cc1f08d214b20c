/// The records in which applications learn of the card's PINs.
#pragma once

#include "token/vendor/vendor_records.h"

class CP11Token;

namespace eid {

class CCardAccess;

enum class EPinList
{
    Pins,      // the owner PINs that administer no other
    Puks,      // the owner PINs that do
    AdminKeys, // the DES keys that do
};

// Each takes the card and asks it anew. The administrator's record comes first, the others in the card's order.

/// A CUSTOM_PIN_INFO for each, which has the index of the role's owner PIN in the place of a user type.
vendor_value ReadPinRecords(CCardAccess& card, EPinList list);
/// A CUSTOM_PIN_INFO_EX for each.
vendor_value ReadExtendedPinRecords(const CP11Token& token, CCardAccess& card, EPinList list);

} // namespace eid
