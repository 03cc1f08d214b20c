// C_DestroyObject.

#include "token/objects/object_rules.h"
#include "token/token_store.h"

// A null holder means that no session holds the object, so the store deletes it, which takes a
// writable session and a login. The state is compared here because IsLoggedIn ignores a user's
// login in a read-only session, and such a session may still destroy a private session object.
void CP11CardToken::DestroyObject(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject)
{
    const auto work = [&] {
        endSigPin();
        const CCallingSession caller(*this, hSession);
        CP11Session* holder = GetSession(hObject, false);
        caller.RequireWritableIf(holder == nullptr);

        CP11Object* object = GetObject(hObject);
        caller.RequireLoginIf(holder == nullptr ||
                              (object->GetBool(CKA_PRIVATE) && caller.GetState() == CKS_RW_PUBLIC_SESSION));
        if (holder != nullptr)
            holder->DestroyObject(object);
        else
            m_store->Destroy(*object);
    };
    runOperation(__func__, work, hSession, hObject);
}
