/*
 * Keeps objects alive in an owning list, while the token's own list holds bare pointers to the
 * same objects. Adding an object to the shelf does not let sessions find it; that takes Show, or
 * ShowObject for a single one. Release undoes both, but Take gives back ownership only, so its
 * caller still has an entry in the token's list to deal with.
 */
#include "token/objects/object_shelf.h"

#include "common/log/log.h"
#include "pkcs11/api/p11_exception.h"
#include "pkcs11/slots/token.h"

#include <algorithm>

namespace {

// Compares addresses, not handles or contents. It is a template so that const and non-const lists
// each give their own kind of iterator.
template <typename Objects>
auto Find(Objects& objects, const CP11Object& object)
{
    return std::find_if(objects.begin(), objects.end(), [&](const auto& held) { return held.get() == &object; });
}

} // namespace

bool IsVisible(const CP11Object& object, bool all)
{
    return !object.GetBool(CKA_HIDDEN) && (all || !object.GetBool(CKA_PRIVATE));
}

void ShowObject(CP11Token& token, CP11Object& object)
{
    if (!token.GetObjects().PushBack(&object))
        throw CP11Exception(CKR_HOST_MEMORY);
}

void ShowObjectLogged(CP11Token& token, CP11Object& object, bool all)
{
    // A private object that is left out because `all` is false gets no line in the log; only the
    // hidden flag is reported.
    if (IsVisible(object, all)) {
        LogPrint(LOG_DEBUG, "Object ID(0x%.8lx) -> PUSHED\n", object.GetHandle());
        ShowObject(token, object);
    } else if (object.GetBool(CKA_HIDDEN)) {
        LogPrint(LOG_DEBUG, "Object ID(0x%.8lx) -> HIDDEN\n", object.GetHandle());
    }
}

void ReleaseObject(CP11Token& token, std::unique_ptr<CP11Object> object)
{
    if (object == nullptr)
        return;
    // The entry must go while the object still lives, and the log line below still reads its
    // handle. The object is deleted when the parameter is destroyed, after both.
    token.RemoveObject(object.get());
    LogObjectEvent(object.get(), object->GetHandle(), "released");
}

void LogObjectEvent(const void* object, CK_OBJECT_HANDLE handle, const char* event)
{
    // The object is only printed as an address and never read, which is why its handle comes
    // separately.
    LogPrint(LOG_INFO, "Object(%p) handle[ 0x%.8lx ( %d ) ] %s\n", object, handle, static_cast<int>(handle), event);
}

void LogObjectHandle(const CP11Object& object)
{
    LogPrint(LOG_INFO, "Object(%p) handle :( 0x%.8lx )\n", static_cast<const void*>(&object), object.GetHandle());
}

CP11Object& CObjectShelf::Add(std::unique_ptr<CP11Object> object) { return *m_objects.emplace_back(std::move(object)); }

std::unique_ptr<CP11Object> CObjectShelf::Take(const CP11Object& object)
{
    const auto place = Find(m_objects, object);
    if (place == m_objects.end())
        return nullptr;
    // Moved out first, because erasing the slot would otherwise delete the object with it.
    std::unique_ptr<CP11Object> taken = std::move(*place);
    m_objects.erase(place);
    return taken;
}

bool CObjectShelf::Contains(const CP11Object& object) const { return Find(m_objects, object) != m_objects.end(); }

std::vector<CP11Object*> CObjectShelf::GetObjects() const
{
    // The shelf still owns what these pointers refer to; one of them dangles as soon as its object
    // is released.
    std::vector<CP11Object*> objects;
    for (const auto& object : m_objects)
        objects.push_back(object.get());
    return objects;
}

void CObjectShelf::Show(bool all)
{
    for (const auto& object : m_objects)
        if (IsVisible(*object, all))
            ShowObject(m_token, *object);
}

void CObjectShelf::Release()
{
    for (auto& object : m_objects)
        ReleaseObject(m_token, std::move(object));
    m_objects.clear();
}
