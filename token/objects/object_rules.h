/// What the object functions share: an application's template, and what a session's state allows.
#pragma once

#include "pkcs11/slots/session.h"
#include "token/card_token.h"

constexpr template_caption kObjectCaption = {"*** Object template ***", "***********************"};

/// The entries of a template as the application has passed them, in their order. A type can occur twice.
struct attribute_list
{
    const CK_ATTRIBUTE* first;
    CK_ULONG count;

    const CK_ATTRIBUTE* begin() const { return first; }
    const CK_ATTRIBUTE* end() const { return first + count; }

    bool Has(CK_ATTRIBUTE_TYPE type) const;
    /// Whether any entry of this type is true.
    bool HasTrue(CK_ATTRIBUTE_TYPE type) const;
    void ApplyTo(CP11Object& object, EP11SetMode mode) const;
};

/// Whether objects of the class have CKA_TRUSTED.
constexpr bool CanBeTrusted(CK_OBJECT_CLASS objectClass)
{
    return objectClass == CKO_CERTIFICATE || objectClass == CKO_PUBLIC_KEY || objectClass == CKO_SECRET_KEY;
}

/// Gives a new key the mechanisms for these purposes unless its template names some, and validates it.
void CompleteKey(const CP11CardToken& token, CP11Object& key, attribute_list attributes, CK_FLAGS purposes,
                 EP11SetMode mode);

/// The session that has called, and what it may do. Refusals are thrown as CP11Exception.
class CCallingSession
{
public:
    CCallingSession(const CP11Token& token, CK_SESSION_HANDLE handle);

    CP11Session& Get() const { return m_session; }
    CK_STATE GetState() const { return m_state; }
    /// A login in a read-only session does not count.
    bool IsLoggedIn() const { return m_state == CKS_RW_USER_FUNCTIONS || IsOfficer(); }
    bool IsOfficer() const { return m_state == CKS_RW_SO_FUNCTIONS; }

    void RequireWritableIf(bool needed) const;
    void RequireLoginIf(bool needed) const;
    /// When a new object is to have this attribute true.
    void RequireOfficerIf(bool needed, CK_ATTRIBUTE_TYPE type) const;

private:
    CP11Session& m_session;
    const CK_STATE m_state;
};
