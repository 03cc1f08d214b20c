/// New RSA keys get onto the card: brought by an application, the private half first, or generated there.
#pragma once

#include "base/token_eid/containers/containers.h"

namespace eid {

/// Made for one operation, while the caller holds the card and has authenticated it. It stores copies of the objects
/// that it is given. Failures are thrown as CP11Exception, and leave the containers as they were.
class CKeyWriter
{
public:
    CKeyWriter(CP11CardToken& token, CCardAccess& card, const CObjectFiller& filler, CContainers& containers)
        : m_token(token), m_card(card), m_filler(filler), m_containers(containers)
    {}

    /// The key gets a container of its own, and a hidden public key beside it.
    void pushPrivateKey(const CP11Object& key, CK_OBJECT_HANDLE* handle);
    /// Takes the place of such a hidden key; CKR_FUNCTION_NOT_SUPPORTED when there is none. With a name only
    /// containers of that name count.
    void pushPublicKey(const CP11Object& key, const char* containerName, CK_OBJECT_HANDLE* handle);

    /// Templates without a public exponent are given one.
    void generateKeyPair(CP11Object& publicTemplate, CP11Object& privateTemplate, CK_OBJECT_HANDLE* publicHandle,
                         CK_OBJECT_HANDLE* privateHandle);

private:
    /// Creates a container for a key with these uses, runs `fill` on it and writes its file. After a failure the
    /// container is gone again.
    CKeyContainer& makeContainer(const CP11Object& privateKey, CK_ULONG keyBits, CByteRun publicExponent,
                                 const std::function<void(CKeyContainer&)>& fill);
    /// Gives the container's two keys the numbers that the card has generated.
    void readGeneratedKey(CKeyContainer& container) const;

    CP11CardToken& m_token;
    CCardAccess& m_card;
    const CObjectFiller& m_filler;
    CContainers& m_containers;
};

} // namespace eid
