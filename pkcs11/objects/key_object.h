/// What keys of all algorithms share.
#pragma once

#include "pkcs11/objects/storage_object.h"

class CP11Key : public CP11StorageObject
{
public:
    CP11Key();
    void SetAttribute(const CK_ATTRIBUTE* attribute, EP11SetMode mode) override;
    void Validate(EP11SetMode mode) override;

    /// A key whose list of mechanisms was never filled allows none.
    bool IsMechanismAllowed(CK_MECHANISM_TYPE mechanism) const;

protected:
    static const CP11Layer kLayer;
};

class CP11PublicKey : public CP11Key
{
public:
    CP11PublicKey();
    void Validate(EP11SetMode mode) override;

protected:
    static const CP11Layer kLayer;
};

/// The record that proves that the card made the key itself.
constexpr CK_ATTRIBUTE_TYPE CKA_PRIVATE_KEY_ORIGIN_VERIFY_DATA = 0x80000007;

class CP11PrivateKey : public CP11Key
{
public:
    CP11PrivateKey();
    void Validate(EP11SetMode mode) override;

protected:
    /// Gives a public key what it has in common with this one.
    void CopyPublicPart(CP11PublicKey& key) const;

    /// The attributes that private keys have in every generation, and on top of them those of this generation.
    static const CP11Layer kCommonLayer;
    static const CP11Layer kLayer;
};

/// Secret keys live in sessions only: they have no stored form.
class CP11SecretKey : public CP11Key
{
public:
    CP11SecretKey();
    void Validate(EP11SetMode mode) override;

protected:
    static const CP11Layer kLayer;
};
