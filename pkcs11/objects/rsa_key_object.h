/// RSA keys.
#pragma once

#include "pkcs11/objects/key_object.h"

#include <memory>

class CP11RSAPublicKey : public CP11PublicKey
{
public:
    CP11RSAPublicKey();
    void SetAttribute(const CK_ATTRIBUTE* attribute, EP11SetMode mode) override;
    void Validate(EP11SetMode mode) override;

protected:
    static const CP11Layer kLayer;
};

class CP11RSAPrivateKey : public CP11PrivateKey
{
public:
    CP11RSAPrivateKey();
    void Validate(EP11SetMode mode) override;

    /// The public key that belongs to it, with the same label, identifier and so on.
    std::unique_ptr<CP11RSAPublicKey> MakePublicKey() const;

    /// The length of the key as an "RSA2" private-key blob, which is written when there is a buffer of that length.
    /// CKR_DATA_INVALID, and nothing is written, when a number is too long for its field.
    CK_ULONG GetKeyBlob(uint8_t* blob) const;

protected:
    static const CP11Layer kLayer;
};
