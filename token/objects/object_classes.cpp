/*
 * Maps PKCS#11 classes and key types to C++ classes through one table. MakeObject searches it by
 * number and CloneObject by the object's real C++ type, so a new kind of object needs only a new
 * row. Both throw when no row fits.
 */
#include "token/objects/object_classes.h"

#include "pkcs11/api/p11_exception.h"
#include "pkcs11/objects/certificate_object.h"
#include "pkcs11/objects/data_object.h"
#include "pkcs11/objects/ecc_key_object.h"
#include "pkcs11/objects/rsa_key_object.h"
#include "token/operations/mechanisms.h"
#include "token/vendor/hw_feature_object.h"

namespace {

template <typename Class>
std::unique_ptr<CP11Object> Make()
{
    return std::make_unique<Class>();
}

/// Null for an object of another class.
template <typename Class>
std::unique_ptr<CP11Object> Clone(const CP11Object& object)
{
    // The cast also succeeds for a class derived from this one, which would then be copied as its
    // base. Should the table ever hold both, the derived class must come first.
    const auto* original = dynamic_cast<const Class*>(&object);
    return original != nullptr ? std::make_unique<Class>(*original) : nullptr;
}

struct object_class
{
    CK_OBJECT_CLASS objectClass;
    CK_KEY_TYPE keyType;
    // Null for a class that can be copied but not created, as in the last row; MakeObject skips
    // such a row.
    std::unique_ptr<CP11Object> (*make)();
    std::unique_ptr<CP11Object> (*clone)(const CP11Object&);
};

template <typename Class>
constexpr object_class Row(CK_OBJECT_CLASS objectClass, CK_KEY_TYPE keyType = kAnyKeyType)
{
    return {objectClass, keyType, Make<Class>, Clone<Class>};
}

constexpr object_class kClasses[] = {
    Row<CP11DataObject>(CKO_DATA),
    Row<CP11X509Certificate>(CKO_CERTIFICATE),
    Row<CP11RSAPublicKey>(CKO_PUBLIC_KEY, CKK_RSA),
    Row<CP11ECCPublicKey>(CKO_PUBLIC_KEY, CKK_EC),
    Row<CP11RSAPrivateKey>(CKO_PRIVATE_KEY, CKK_RSA),
    Row<CP11ECCPrivateKey>(CKO_PRIVATE_KEY, CKK_EC),
    Row<CP11SecretKey>(CKO_SECRET_KEY),
    {CKO_HW_FEATURE, kAnyKeyType, nullptr, Clone<CHWFeatureObject>},
};

} // namespace

std::unique_ptr<CP11Object> MakeObject(CK_OBJECT_CLASS objectClass, CK_KEY_TYPE keyType)
{
    // A row with kAnyKeyType ignores the key type given, so a secret key of any type gets the same
    // C++ class. A public key that is neither RSA nor EC matches no row and is refused.
    for (const object_class& row : kClasses)
        if (row.objectClass == objectClass && (row.keyType == kAnyKeyType || row.keyType == keyType) && row.make)
            return row.make();
    throw CP11Exception(CKR_ATTRIBUTE_TYPE_INVALID);
}

std::unique_ptr<CP11Object> CloneObject(const CP11Object& object)
{
    for (const object_class& row : kClasses)
        if (std::unique_ptr<CP11Object> copy = row.clone(object))
            return copy;
    throw CP11Exception(CKR_OBJECT_HANDLE_INVALID);
}
