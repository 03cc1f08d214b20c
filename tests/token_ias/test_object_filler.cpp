// The identifiers that the IAS token gives to public keys.

#include "pkcs11/objects/ecc_key_object.h"
#include "pkcs11/objects/rsa_key_object.h"
#include "tests/pkcs11/object_helpers.h"
#include "token_ias/ias_object_filler.h"

#include <gtest/gtest.h>

namespace {

template <typename Key>
std::string GetIdentifier(CK_ATTRIBUTE_TYPE type, const char* hex)
{
    Key key;
    EXPECT_EQ(CKR_OK, Write(key, type, hex));
    CIasObjectFiller().fillPublicKey(key);
    return Read(key, CKA_ID);
}

} // namespace

TEST(IasObjectFiller, AKeysIdentifierIsTheHashOfItsModulusOrItsUnwrappedPoint)
{
    const char* sha1OfAbc = "A9993E364706816ABA3E25717850C26C9CD0D89D";
    EXPECT_EQ(sha1OfAbc, GetIdentifier<CP11RSAPublicKey>(CKA_MODULUS, "616263"));
    EXPECT_EQ(sha1OfAbc, GetIdentifier<CP11ECCPublicKey>(CKA_EC_POINT, "0403 616263"));
    EXPECT_EQ("", GetIdentifier<CP11ECCPublicKey>(CKA_EC_POINT, "04 616263")); // not wrapped
    EXPECT_EQ("", GetIdentifier<CP11ECCPublicKey>(CKA_EC_POINT, ""));
}
