/// The owning lists of a token's objects. The token's own object list, which sessions search, only refers to them.
#pragma once

#include "pkcs11/objects/object.h"

#include <memory>
#include <vector>

class CP11Token;

/// Whether sessions may see the object: it is not hidden, and it is public unless all objects are shown.
[[nodiscard]] bool IsVisible(const CP11Object& object, bool all);

/// The same choice as the log names it.
constexpr const char* NameObjectFilter(bool all) { return all ? "all" : "public"; }

/// Appends the object to the token's object list.
void ShowObject(CP11Token& token, CP11Object& object);
/// The same for a visible object only, with a line in the log for one that is shown or hidden.
void ShowObjectLogged(CP11Token& token, CP11Object& object, bool all);
/// Takes the object out of the token's object list, logs that, and deletes it. Null is nothing to release.
void ReleaseObject(CP11Token& token, std::unique_ptr<CP11Object> object);

/// "Object(%p) handle[ 0x00000002 ( 2 ) ] read", with the given word at the end.
void LogObjectEvent(const void* object, CK_OBJECT_HANDLE handle, const char* event);
/// "Object(%p) handle :( 0x00000002 )"
void LogObjectHandle(const CP11Object& object);

/// Objects in the order in which they were added. Its destructor leaves the token's object list alone.
class CObjectShelf
{
public:
    explicit CObjectShelf(CP11Token& token) : m_token(token) {}

    CP11Object& Add(std::unique_ptr<CP11Object> object);
    /// Hands the object back, or null when it is not here. It stays in the token's object list.
    [[nodiscard]] std::unique_ptr<CP11Object> Take(const CP11Object& object);
    [[nodiscard]] bool Contains(const CP11Object& object) const;
    /// A copy of the list, for a walk that takes objects off the shelf.
    [[nodiscard]] std::vector<CP11Object*> GetObjects() const;

    /// Appends the visible objects to the token's object list.
    void Show(bool all);
    /// Releases every object.
    void Release();

private:
    CP11Token& m_token;
    std::vector<std::unique_ptr<CP11Object>> m_objects;
};
