/// Keys on elliptic curves.
#pragma once

#include "pkcs11/objects/key_object.h"

#include <memory>

class CP11ECCPublicKey : public CP11PublicKey
{
public:
    CP11ECCPublicKey();
    void Validate(EP11SetMode mode) override;

protected:
    static const CP11Layer kLayer;
};

class CP11ECCPrivateKey : public CP11PrivateKey
{
public:
    CP11ECCPrivateKey();
    void Validate(EP11SetMode mode) override;

    /// A public key without its point, which the private key does not know.
    std::unique_ptr<CP11ECCPublicKey> MakePublicKey() const;

protected:
    static const CP11Layer kLayer;
};
