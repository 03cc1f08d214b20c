/// New keys get onto the card: brought by an application, half by half and in any order, or generated there.
#pragma once

#include "token_ias/containers/containers.h"

#include <functional>

/// Made for one operation, while the caller holds the card and has authenticated it. It stores copies of the objects
/// that it is given. Failures are thrown as CP11Exception, and leave the containers as they were.
class CKeyWriter
{
public:
    CKeyWriter(CP11CardToken& token, CCardAccess& card, const CObjectFiller& filler, CContainers& containers)
        : m_token(token), m_card(card), m_filler(filler), m_containers(containers)
    {}

    // A public key whose private key is not there waits in memory, and keeps its handle when that comes. A private key
    // needs no other half: it gets a hidden public key. The container's name is only logged.
    void pushTokenPublicKey(const CP11Object& key, CK_OBJECT_HANDLE* handle, const char* containerName);
    void pushTokenPrivateKey(const CP11Object& key, CK_OBJECT_HANDLE* handle, const char* containerName);

    /// RSA templates without a public exponent are given one.
    void genTokenKeyPair(CP11Object& publicTemplate, CP11Object& privateTemplate, CK_OBJECT_HANDLE* publicHandle,
                         CK_OBJECT_HANDLE* privateHandle);

private:
    // Each puts the private key into a reserved container, with a copy of the public key that has waited for it, or
    // else with one of its own.
    void importRsaKey(const CP11Object& key, const CP11Object* waiting, CKeyContainer& container);
    void importEcKey(const CP11Object& key, const CP11Object* waiting, CKeyContainer& container);

    void completeGeneratedKeys(const CKeyContainer& container) const;

    /// Reserves a container, runs `fill` on it and writes its file. After a failure the container is gone again.
    CKeyContainer& makeContainer(CK_ULONG type, CK_ULONG keyBits, bool generate,
                                 const std::function<void(CKeyContainer&)>& fill);

    CP11CardToken& m_token;
    CCardAccess& m_card;
    const CObjectFiller& m_filler;
    CContainers& m_containers;
};
