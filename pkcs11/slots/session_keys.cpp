// Key objects that are loaded into software keys.

#include "crypto/keys/ec_params.h"
#include "crypto/keys/ecc_key.h"
#include "crypto/keys/key_symetric.h"
#include "pkcs11/api/log_frame.h"
#include "pkcs11/objects/ec_domain.h"
#include "pkcs11/objects/rsa_components.h"
#include "pkcs11/slots/session.h"

namespace {

struct byte_run
{
    const uint8_t* data;
    CK_ULONG length;
};

byte_run GetMaterial(const CP11Base& key, CK_ATTRIBUTE_TYPE type)
{
    byte_run value{};
    value.data = key.GetBytes(type, &value.length);
    if (value.data == nullptr || value.length == 0)
        throw CP11Exception(CKR_GENERAL_ERROR);
    return value;
}

/// Without the header of the OCTET STRING that the point comes in.
byte_run GetPoint(const CP11Base& key)
{
    byte_run value = GetMaterial(key, CKA_EC_POINT);
    if (value.length <= 4)
        throw CP11Exception(CKR_ATTRIBUTE_VALUE_INVALID);
    CK_ULONG header = 2 + (value.data[1] > 0x80 ? value.data[1] - 0x80 : 0);
    if (header >= value.length)
        throw CP11Exception(CKR_ATTRIBUTE_VALUE_INVALID);
    return {value.data + header, value.length - header};
}

void LoadEcc(const CP11Base& key, CK_OBJECT_CLASS objectClass, CKeyContext& context)
{
    byte_run params = GetMaterial(key, CKA_EC_PARAMS);
    LoadEcDomain(params.data, params.length, context);

    byte_run value{};
    if (objectClass == CKO_PUBLIC_KEY)
        value = GetPoint(key);
    else if (objectClass == CKO_PRIVATE_KEY)
        value = GetMaterial(key, CKA_VALUE);
    else
        return;
    if (!context.SetAttribute(objectClass == CKO_PUBLIC_KEY ? ECC_A_PUBLIC_POINT : ECC_A_PRIVATE_VALUE, value.data,
                              value.length))
        throw CP11Exception(CKR_HOST_MEMORY);
}

void LoadRsa(const CP11Base& key, CK_OBJECT_CLASS objectClass, CKeyContext& context)
{
    size_t count = objectClass == CKO_PRIVATE_KEY  ? std::size(kRsaComponents)
                   : objectClass == CKO_PUBLIC_KEY ? kPublicRsaComponents
                                                   : 0;
    for (size_t i = 0; i < count; ++i) {
        byte_run value = GetMaterial(key, kRsaComponents[i].attribute);
        if (!context.SetAttribute(kRsaComponents[i].keyAttribute, value.data, value.length))
            throw CP11Exception(context.GetLastError());
    }
}

} // namespace

void CP11Session::WriteKeyToCtx(const CP11Base* key, CKeyContext* context)
{
    CLogFrame("CP11Session::WriteKeyToCtx", "%p,%p", static_cast<const void*>(key), static_cast<void*>(context))
        .Run([&] {
            CK_OBJECT_CLASS objectClass = key->GetULong(CKA_CLASS);
            if (context->IsType(KEY_CTX_T_ASYMETRIC)) {
                CK_KEY_TYPE keyType = key->GetULong(CKA_KEY_TYPE);
                if (keyType == CKK_EC)
                    LoadEcc(*key, objectClass, *context);
                else if (keyType == CKK_RSA)
                    LoadRsa(*key, objectClass, *context);
                else
                    throw CP11Exception(CKR_KEY_FUNCTION_NOT_PERMITTED);
            } else if (context->IsType(KEY_CTX_T_SYMETRIC)) {
                byte_run value = GetMaterial(*key, CKA_VALUE);
                if (!context->SetAttribute(SYM_A_VALUE, value.data, value.length))
                    throw CP11Exception(context->GetLastError());
            }
        });
}
