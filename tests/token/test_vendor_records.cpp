/// The record of a container, in the cases that no card of ours brings about.
#include "pkcs11/objects/container.h"
#include "pkcs11/objects/rsa_key_object.h"
#include "token/vendor/vendor_records.h"

#include <gtest/gtest.h>

// A label of 40 characters fills the field completely. One of 41 is not cut but replaced by 40
// blanks, as is an empty one.
TEST(ContainerInfo, ShowsOnlyALabelThatFitsWhole)
{
    const std::string blanks(40, ' ');
    const std::pair<std::string, std::string> rows[] = {
        {std::string(40, 'a'), std::string(40, 'a')}, {std::string(41, 'a'), blanks}, {"", blanks}};
    for (const auto& [label, shown] : rows) {
        CP11Container container;
        container.SetString(CKA_CONTAINER_LABEL, label.c_str());
        const CUSTOM_CONTAINER_INFO info = MakeContainerInfo(container);
        // Read by the bounds of the array, since a full label leaves no room for a terminating
        // zero.
        EXPECT_EQ(shown, std::string(std::begin(info.label), std::end(info.label)));
    }
}

TEST(ContainerInfo, TakesTheKeysLengthFromThePrivateKeyWhenThereIsNoPublicOne)
{
    CP11RSAPrivateKey key;
    const std::vector<uint8_t> modulus(384, 0xC1);
    key.SetBytes(CKA_MODULUS, modulus.data(), modulus.size());
    key.SetHandle(7);
    // The null pointer stands for the public key, so the 384 bytes of the private key's modulus
    // are the only source of the length. Its handle 0 below marks it as absent.
    CP11Container container(nullptr, &key);
    container.SetULong(CKA_CONTAINER_TYPE, CKCT_SIGNATURE);

    const CUSTOM_CONTAINER_INFO info = MakeContainerInfo(container);
    EXPECT_EQ(0x80004001u, info.keyKind);
    EXPECT_EQ(384u, info.keyBytes);
    EXPECT_EQ(std::tuple(0u, 7u, 0u), std::tuple(info.publicKey, info.privateKey, info.certificate));
}
