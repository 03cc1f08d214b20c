/// The vendor attributes through which applications learn of the IAS card, and switch two things in the token.
#pragma once

#include "token/vendor/vendor_records.h"
#include "token_ias/admin/pin_parts.h"

class CP11Session;

/// Keeps nothing. Failures are thrown as CP11Exception: CKR_ATTRIBUTE_TYPE_INVALID for a type that the edition lacks.
class CVendorAttributes
{
public:
    explicit CVendorAttributes(const pin_parts& parts) : m_parts(parts) {}

    /// Answers one entry of C_GetAttributeValue. The object is null for the handle 0.
    void getVendorAttribute(const CP11Object* object, CK_ATTRIBUTE& attribute) const;

    /// Whether C_SetAttributeValue of this type alone is meant for the token, whatever object it names.
    static bool IsTokenSetting(CK_ATTRIBUTE_TYPE type);
    void setVendorAttribute(const CP11Session& session, const CK_ATTRIBUTE& attribute) const;

private:
    const pin_parts m_parts;
};
