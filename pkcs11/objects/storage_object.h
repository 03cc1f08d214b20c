/// The base of all objects that can live on the token: data, certificates and keys.
#pragma once

#include "pkcs11/objects/object.h"

class CP11StorageObject : public CP11Object
{
public:
    CP11StorageObject();

protected:
    static const CP11Layer kLayer;
};
