/// Objects of the class CKO_CERTIFICATE.
#pragma once

#include "pkcs11/objects/storage_object.h"

class CP11Certificate : public CP11StorageObject
{
public:
    CP11Certificate();
    void Validate(EP11SetMode mode) override;

protected:
    static const CP11Layer kLayer;
};

/// Nothing is derived from the certificate: subject, issuer and serial number are what the writer says.
class CP11X509Certificate : public CP11Certificate
{
public:
    CP11X509Certificate();
    void Validate(EP11SetMode mode) override;

protected:
    static const CP11Layer kLayer;
};
