// The three search functions; the session does the work.

#include "pkcs11/slots/session.h"
#include "token/card_token.h"

void CP11CardToken::FindObjectsInit(CK_SESSION_HANDLE hSession, CK_ATTRIBUTE_PTR pTemplate, CK_ULONG ulCount)
{
    const auto work = [&] {
        // Logged ahead of the session lookup, so the template is in the log even when the lookup
        // or the search fails.
        logCaptioned({"*** Searching template ***", "**************************"}, pTemplate, ulCount);
        GetSession(hSession)->FindObjectsInit(pTemplate, ulCount);
    };
    runOperation(__func__, work, hSession, pTemplate, ulCount);
}

void CP11CardToken::FindObjects(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE_PTR phObject, CK_ULONG ulMaxObjectCount,
                                CK_ULONG_PTR pulObjectCount)
{
    // Nothing of the search is kept here between the calls. Each one looks up its session anew by
    // the handle, so the calls belong together only through that handle.
    const auto work = [&] { GetSession(hSession)->FindObjects(phObject, ulMaxObjectCount, pulObjectCount); };
    runOperation(__func__, work, hSession, phObject, ulMaxObjectCount, pulObjectCount);
}

void CP11CardToken::FindObjectsFinal(CK_SESSION_HANDLE hSession)
{
    const auto work = [&] { GetSession(hSession)->FindObjectsFinal(); };
    runOperation(__func__, work, hSession);
}
