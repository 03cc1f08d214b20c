/// The vendor attributes through which applications learn of the eiD card.
#pragma once

#include "base/token_eid/admin/pin_parts.h"
#include "token/vendor/vendor_constants.h"

class CP11Object;
class CP11Session;

namespace eid {

// The older generation's names of four attributes.
constexpr CK_ATTRIBUTE_TYPE CKA_CUSTOM_TOKEN_PINPAD_PIN_DATA = CKA_CUSTOM_TOKEN_PINPAD_VERIFY_USER;
constexpr CK_ATTRIBUTE_TYPE CKA_CUSTOM_TOKEN_PINPAD_PUK_DATA = CKA_CUSTOM_TOKEN_PINPAD_VERIFY_SO;
constexpr CK_ATTRIBUTE_TYPE CKA_CUSTOM_TOKEN_GET_RESPONSE = CKA_CUSTOM_TOKEN_PINPAD_RESULT;
constexpr CK_ATTRIBUTE_TYPE CKA_CUSTOM_TOKEN_FEATURES = CKA_CUSTOM_TOKEN_EDITION_FLAG;

/// Answers one entry of C_GetAttributeValue; the object is null for the handle 0. Failures are thrown as
/// CP11Exception: CKR_ATTRIBUTE_TYPE_INVALID for a type that the token lacks, and CKR_OK for an entry without a value.
void getVendorAttribute(const pin_parts& parts, const CP11Session& session, const CP11Object* object,
                        CK_ATTRIBUTE& attribute);

} // namespace eid
