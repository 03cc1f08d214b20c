/// Completes the attributes that follow from an object's value, in memory.
#pragma once

#include "pkcs11/objects/object.h"
#include "token/dialect.h"

#include <vector>

/// What an object has already stays, but for a certificate's category. Failures are thrown as CP11Exception.
class CObjectFiller
{
public:
    explicit CObjectFiller(const token_dialect& dialect) : m_dialect(dialect) {}
    virtual ~CObjectFiller() = default;

    /// One of the following, by the object's class.
    void fillObject(CP11Object& object) const;

    void fillDataObject(CP11Object& object) const;
    /// Check value, identifier, names, serial number, dates and key identifiers; CKR_DATA_INVALID when the value is no
    /// certificate.
    void fillCertificate(CP11Object& certificate) const;
    /// The identifier of an RSA key.
    void fillPrivateKey(CP11Object& key) const;
    /// The identifier, and the size of an RSA key. An identifier that only follows from the key's value gives way to
    /// that of its private key, by which applications find one from the other.
    void fillPublicKey(CP11Object& key, const CP11Object* privateKey = nullptr) const;
    /// Length and check value.
    void fillSecretKey(CP11Object& key) const;

protected:
    /// The bytes whose SHA-1 is a public key's CKA_ID: its modulus. Without any the key gets no identifier.
    virtual std::vector<uint8_t> getKeyIdSource(const CP11Object& publicKey) const;

private:
    const token_dialect& m_dialect;
};
