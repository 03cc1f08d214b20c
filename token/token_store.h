/// The objects that live on the card, as the shared object functions see them.
#pragma once

#include "pkcs11/api/cryptoki.h"

class CP11Container;
class CP11Object;

enum class EStoreReason
{
    Create, // a certificate replaces the one that its container holds
    Copy,
};

/// The caller has checked the session's state and the object. Each operation that writes takes the card, authenticates
/// it with the held PIN, does its work and refreshes the token's memory information. Failures are thrown as
/// CP11Exception.
class CTokenStore
{
public:
    /// Writes a new object, tells its handle and rebuilds the list of all objects. The store keeps objects of its own:
    /// this one stays the caller's. The container's name is null when the application gave none.
    virtual void Store(CP11Object& object, const char* containerName, EStoreReason reason,
                       CK_OBJECT_HANDLE* handle) = 0;
    /// Writes one of the store's objects again, after its attributes were changed.
    virtual void Rewrite(CP11Object& object) = 0;
    /// Removes one of the store's objects, which may be deleted when this returns.
    virtual void Destroy(CP11Object& object) = 0;
    /// Has the card generate a pair with the attributes of these keys, which stay the caller's. Then rebuilds the list
    /// of objects: all of them, or the public ones.
    virtual void GeneratePair(CP11Object& publicKey, CP11Object& privateKey, bool showAll,
                              CK_OBJECT_HANDLE* publicHandle, CK_OBJECT_HANDLE* privateHandle) = 0;

    /// The container that has a member with this handle, or CKR_OBJECT_HANDLE_INVALID.
    virtual CP11Container& FindContainer(CK_OBJECT_HANDLE handle) = 0;

protected:
    ~CTokenStore() = default;
};
