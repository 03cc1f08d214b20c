/*
 * Keeps what belongs to one open session: its objects, the contexts of running operations, the
 * seed and the encrypted PIN. Objects stand in two lists, the session's and the token's, so
 * PushObject enters them in both or in neither, and deletion takes them out of both before the
 * memory goes. Id, state and flags are attributes of CP11Base, which the constructor adds and
 * GetInfo reads back. Most bodies run inside a CLogFrame, through which their exceptions reach the
 * caller.
 */
#include "pkcs11/slots/session.h"

#include "common/threads/no_cancel.h"
#include "pkcs11/api/log_frame.h"
#include "pkcs11/slots/slot.h"
#include "pkcs11/slots/token.h"

namespace {

// Shared by the five context setters. The assignment deletes the context held before, so a pointer
// that the matching getter gave out earlier must not be used afterwards.
template <typename Context>
void Replace(const char* method, std::unique_ptr<Context>& held, std::unique_ptr<Context> context)
{
    CLogFrame(method, "%p", static_cast<void*>(context.get())).Run([&] { held = std::move(context); });
}

} // namespace

CP11Session::CP11Session(CP11Token* token, CK_ULONG id) : m_token(token)
{
    CLogFrame("CP11Session::CP11Session", "%p,0x%.8lx", static_cast<void*>(token), id).Run([&] {
        AddULong(SESSION_A_ID, id, "SESSION_A_ID");
        // A session starts read-only and public, and stays so until this attribute is written
        // again.
        AddULong(SESSION_A_STATE, CKS_RO_PUBLIC_SESSION, "SESSION_A_STATE");
        AddULong(SESSION_A_FLAGS, 0, "SESSION_A_FLAGS");
    });
}

CP11Session::~CP11Session()
{
    // As the first local it is destroyed last, and so covers the whole release.
    CTNoCancel untilAllIsReleased;
    try {
        CLogFrame("CP11Session::~CP11Session").Run([&] { releaseObjects(); });
    } catch (...) {
        // An exception that left a destructor would end the host.
    }
}

void CP11Session::GetInfo(CK_SESSION_INFO* pInfo) const
{
    CLogFrame("CP11Session::GetInfo", "%p", static_cast<void*>(pInfo)).Run([&] {
        if (pInfo == nullptr)
            throw CP11Exception(CKR_ARGUMENTS_BAD);
        // All tests come before the first write, so a failure leaves the caller's structure
        // unchanged.
        if (m_token == nullptr || m_token->GetSlot() == nullptr)
            throw CP11Exception(CKR_GENERAL_ERROR);
        pInfo->slotID = m_token->GetSlot()->GetULong(SLOT_A_ID);
        pInfo->state = GetULong(SESSION_A_STATE);
        pInfo->flags = GetULong(SESSION_A_FLAGS);
        pInfo->ulDeviceError = 0;
    });
}

CP11Object* CP11Session::GetObject(CK_OBJECT_HANDLE hObject, bool mustExist) const
{
    return CLogFrame("CP11Session::GetObject", "0x%.8lx,%s", hObject, TrueFalse(mustExist))
        .ReturnsAs("CP11Token::GetObject")
        .Run([&]() -> CP11Object* {
            // Only this session's own objects are searched; a handle of another session's object
            // counts as missing.
            for (CP11Object* object : m_objects)
                if (object->GetHandle() == hObject)
                    return object;
            if (mustExist)
                throw CP11Exception(CKR_OBJECT_HANDLE_INVALID);
            return nullptr;
        });
}

// An object with CKA_TOKEN set belongs on the card and must not enter a session's list.
// GenerateKeyPair asks this for both halves before it generates anything.
void CP11Session::RequireSessionObject(const CP11Object* object)
{
    if (object == nullptr || object->GetBool(CKA_TOKEN))
        throw CP11Exception(CKR_ATTRIBUTE_VALUE_INVALID);
}

void CP11Session::PushObject(std::unique_ptr<CP11Object>& object, CK_OBJECT_HANDLE handle)
{
    CLogFrame("CP11Session::PushObject", "%p,0x%.8lx", static_cast<void*>(object.get()), handle).Run([&] {
        RequireSessionObject(object.get());
        object->SetHandle(handle);
        LogPrint(LOG_INFO, "Object(%p) handle :( 0x%.8lx )\n", static_cast<void*>(object.get()), handle);
        if (!m_objects.PushBack(object.get()))
            throw CP11Exception(CKR_HOST_MEMORY);
        if (m_token != nullptr && !m_token->GetObjects().PushBack(object.get())) {
            // Takes back the first entry. Otherwise the session would keep a pointer to an object
            // that the caller still owns and may delete.
            m_objects.Remove(object.get());
            throw CP11Exception(CKR_HOST_MEMORY);
        }
        // Ownership passes only now that the lists hold the pointer; an exception from any step
        // above leaves the object with the caller.
        object.release();
    });
}

void CP11Session::DestroyObject(CP11Object* object)
{
    CLogFrame("CP11Session::DestroyObject", "%p", static_cast<void*>(object)).Run([&] {
        // Doubles as the test of ownership: an object that isn't in this session's list is refused
        // before anything is deleted.
        if (!m_objects.Remove(object))
            throw CP11Exception(CKR_OBJECT_HANDLE_INVALID);
        // The token's list must let go before the delete, or it would keep a dangling pointer.
        if (m_token != nullptr)
            m_token->RemoveObject(object);
        delete object;
    });
}

// Deletes the objects for which isWanted gives true: the private ones for Logout, all of them for
// releaseObjects.
void CP11Session::ReleaseObjectsIf(bool (*isWanted)(const CP11Object* object))
{
    for (auto it = m_objects.Begin(); it != m_objects.End();) {
        // The loop steps on before the current entry is erased, because an erased entry can't lead
        // to the next one.
        auto current = it;
        ++it;
        CP11Object* object = *current;
        if (!isWanted(object))
            continue;
        m_objects.Erase(current);
        LogPrint(LOG_INFO, "Object(%p) handle[ 0x%.8lx ( %d ) ] released\n", static_cast<void*>(object),
                 object->GetHandle(), static_cast<int>(object->GetHandle()));
        if (m_token != nullptr)
            m_token->RemoveObject(object);
        delete object;
    }
}

void CP11Session::Logout()
{
    CLogFrame("CP11Session::Logout").Run([&] {
        // Public session objects survive. Contexts and the encrypted PIN are not touched here.
        ReleaseObjectsIf([](const CP11Object* object) { return object->GetBool(CKA_PRIVATE) != CK_FALSE; });
    });
}

void CP11Session::releaseObjects()
{
    CLogFrame("CP11Session::releaseObjects").Run([&] { ReleaseObjectsIf([](const CP11Object*) { return true; }); });
}

void CP11Session::DigestCtxSet(std::unique_ptr<CDigest> context)
{
    Replace("CP11Session::DigestCtxSet", m_digestContext, std::move(context));
}

void CP11Session::SignCtxSet(std::unique_ptr<CKeyContext> context)
{
    Replace("CP11Session::SignCtxSet", m_signContext, std::move(context));
}

void CP11Session::VerifyCtxSet(std::unique_ptr<CKeyContext> context)
{
    Replace("CP11Session::VerifyCtxSet", m_verifyContext, std::move(context));
}

void CP11Session::EncryptCtxSet(std::unique_ptr<CKeyContext> context)
{
    Replace("CP11Session::EncryptCtxSet", m_encryptContext, std::move(context));
}

void CP11Session::DecryptCtxSet(std::unique_ptr<CKeyContext> context)
{
    Replace("CP11Session::DecryptCtxSet", m_decryptContext, std::move(context));
}

void CP11Session::SeedDataSet(const void* bytes, CK_ULONG length)
{
    CLogFrame("CP11Session::SeedDataSet", "%p,0x%.8lx", bytes, length).Run([&] {
        auto* first = static_cast<const uint8_t*>(bytes);
        // True for a pointer with a length and for null with 0, which stores an empty seed. Null
        // with 16 keeps the old seed without an error, unlike SetEncryptedPin, which throws.
        if ((first == nullptr) == (length == 0))
            m_seed = CSecureBytes(first, first + length);
    });
}

void CP11Session::SetEncryptedPin(const void* bytes, CK_ULONG length)
{
    if ((bytes == nullptr) != (length == 0))
        throw CP11Exception(CKR_DATA_INVALID);
    // Copied first: the caller may give back what GetEncryptedPin returned.
    auto* first = static_cast<const uint8_t*>(bytes);
    CSecureBytes copy(first, first + length);
    // The old value moves into the local copy and goes with it when the function ends.
    m_encryptedPin.swap(copy);
}

const uint8_t* CP11Session::GetEncryptedPin(CK_ULONG* length) const
{
    *length = m_encryptedPin.size();
    // An empty container may give a pointer that isn't null; together with length 0
    // SetEncryptedPin would refuse it. The result points into the session and holds until the next
    // SetEncryptedPin.
    return m_encryptedPin.empty() ? nullptr : m_encryptedPin.data();
}
