/// Objects of the class CKO_DATA.
#pragma once

#include "pkcs11/objects/storage_object.h"

class CP11DataObject : public CP11StorageObject
{
public:
    CP11DataObject();
    void Validate(EP11SetMode mode) override;

protected:
    static const CP11Layer kLayer;
};
