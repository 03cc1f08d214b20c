/*
 * Searches and applies raw templates, and turns a session's state into refusals. The Require
 * methods take the condition under which a rule applies, so callers can state each rule in one
 * line; a false condition always passes.
 */
#include "token/objects/object_rules.h"

#include "token/require.h"

#include <algorithm>

bool attribute_list::Has(CK_ATTRIBUTE_TYPE type) const
{
    return std::any_of(begin(), end(), [&](const CK_ATTRIBUTE& entry) { return entry.type == type; });
}

bool attribute_list::HasTrue(CK_ATTRIBUTE_TYPE type) const
{
    return std::any_of(begin(), end(), [&](const CK_ATTRIBUTE& entry) {
        return entry.type == type && CP11Template::GetBoolValue(&entry);
    });
}

void attribute_list::ApplyTo(CP11Object& object, EP11SetMode mode) const
{
    // Entries are applied in the template's order, so of two with the same type the later one is
    // set last.
    for (const CK_ATTRIBUTE& entry : *this)
        object.SetAttribute(&entry, mode);
}

void CompleteKey(const CP11CardToken& token, CP11Object& key, attribute_list attributes, CK_FLAGS purposes,
                 EP11SetMode mode)
{
    // The mechanisms have to be in place before Validate, which is to see the finished key.
    if (!attributes.Has(CKA_ALLOWED_MECHANISMS))
        token.setAllowedMechanisms(key, purposes);
    key.Validate(mode);
}

// The state is read once, so a login or logout after this point goes unnoticed. It is read through
// m_session, which must stay declared before m_state.
CCallingSession::CCallingSession(const CP11Token& token, CK_SESSION_HANDLE handle)
    : m_session(*token.GetSession(handle)), m_state(m_session.GetULong(SESSION_A_STATE))
{}

void CCallingSession::RequireWritableIf(bool needed) const
{
    const bool isReadOnly = m_state == CKS_RO_PUBLIC_SESSION || m_state == CKS_RO_USER_FUNCTIONS;
    Require(!needed || !isReadOnly, CKR_SESSION_READ_ONLY, "Session(0x%.8lx) state invalid (0x%.8lx).\n",
            m_session.GetULong(SESSION_A_ID), m_state);
}

void CCallingSession::RequireLoginIf(bool needed) const { Require(!needed || IsLoggedIn(), CKR_USER_NOT_LOGGED_IN); }

void CCallingSession::RequireOfficerIf(bool needed, CK_ATTRIBUTE_TYPE type) const
{
    // The name is looked up only for a refusal, so callers may pass kNoAttribute with a false
    // condition.
    if (needed)
        Require(IsOfficer(), CKR_ATTRIBUTE_VALUE_INVALID, "Attribute [ %s ] can not be set!\n", GetCkaName(type));
}
