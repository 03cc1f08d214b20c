/// The mechanism table, and what the older module does in software; OpenSSL checks every result.
#include "tests/base/token_eid/fixture/eid_module.h"
#include "tests/token/fixture/hashes.h"

#include <openssl/evp.h>

namespace {

const Bytes kBlocks = bytesOf("Thirty-two bytes, in two blocks.");

Bytes encipherByOpenssl(const std::string& cipher, const Bytes& key, const Bytes& iv, bool pads)
{
    const std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    Bytes result(kBlocks.size() + EVP_MAX_BLOCK_LENGTH);
    int length = 0;
    int last = 0;
    EXPECT_TRUE(EVP_EncryptInit(context.get(), EVP_get_cipherbyname(cipher.c_str()), key.data(), iv.data()) &&
                EVP_CIPHER_CTX_set_padding(context.get(), pads) &&
                EVP_EncryptUpdate(context.get(), result.data(), &length, kBlocks.data(), kBlocks.size()) &&
                EVP_EncryptFinal(context.get(), result.data() + length, &last));
    return slice(result, 0, length + last);
}

Bytes encipher(const Session& session, CK_OBJECT_HANDLE key, Mechanism mechanism)
{
    CK_MECHANISM raw = {mechanism.type, mechanism.parameter.data(), mechanism.parameter.size()};
    Bytes plain = kBlocks;
    Bytes result(256);
    CK_ULONG length = result.size();
    EXPECT_EQ(CKR_OK, C_EncryptInit(session, &raw, key));
    EXPECT_EQ(CKR_OK, C_Encrypt(session, plain.data(), plain.size(), result.data(), &length));
    return slice(result, 0, length);
}

} // namespace

TEST(EidMechanisms, AreListedInTheirOrderWithTheCardsKeySizes)
{
    EidModule module;
    std::vector<CK_MECHANISM_TYPE> listed(50);
    CK_ULONG count = listed.size();
    ASSERT_EQ(CKR_OK, C_GetMechanismList(module.kSlot, listed.data(), &count));
    listed.resize(count);
    EXPECT_EQ((std::vector<CK_MECHANISM_TYPE>{0x0,   0x1,    0x3,    0x6,    0x46,   0x40,  0x41,  0x42,  0xD,   0xE,
                                              0x47,  0x43,   0x44,   0x45,   0x9,    0x210, 0x220, 0x255, 0x250, 0x260,
                                              0x270, 0x1080, 0x1081, 0x1082, 0x1085, 0x120, 0x130, 0x131, 0x121, 0x122,
                                              0x125, 0x132,  0x133,  0x136,  0x550,  0x551, 0x552, 0x555}),
              listed);

    const std::pair<CK_MECHANISM_TYPE, CK_MECHANISM_INFO> rows[] = {
        {CKM_RSA_PKCS_KEY_PAIR_GEN, {1024, 2048, 0x10001}},
        {CKM_RSA_X_509, {512, 4096, 0x62B01}},
        {CKM_SHA384_RSA_PKCS_PSS, {512, 4096, 0x2801}},
        {CKM_RSA_PKCS_OAEP, {512, 4096, 0x60301}},
        {CKM_SHA256, {0, 0, CKF_DIGEST}},
    };
    CK_MECHANISM_INFO info;
    for (const auto& [type, expected] : rows) {
        ASSERT_EQ(CKR_OK, C_GetMechanismInfo(module.kSlot, type, &info));
        EXPECT_EQ(memoryOf(expected), memoryOf(info)) << type;
    }
    EXPECT_EQ(CKR_MECHANISM_INVALID, C_GetMechanismInfo(module.kSlot, CKM_ECDSA, &info));
}

TEST(EidMechanisms, DigestAsOpensslDoes)
{
    EidModule module;
    const Session session = module.open();
    std::vector<std::pair<const char*, CK_MECHANISM_TYPE>> rows = {{"MD5", CKM_MD5}};
    for (const Hash& hash : kHashes)
        rows.emplace_back(hash.name, hash.digest);
    for (const auto& [name, type] : rows) {
        CK_MECHANISM mechanism = {type, nullptr, 0};
        Bytes text = kBlocks;
        Bytes digest(64);
        CK_ULONG length = digest.size();
        ASSERT_EQ(CKR_OK, C_DigestInit(session, &mechanism));
        ASSERT_EQ(CKR_OK, C_Digest(session, text.data(), text.size(), digest.data(), &length));
        EXPECT_EQ(hashOf(name, text), slice(digest, 0, length)) << name;
    }
}

TEST(EidMechanisms, GenerateSecretKeysThatEncipherAsOpensslDoes)
{
    const struct
    {
        std::string cipher;
        CK_ULONG keyLength, blockLength;
        CK_MECHANISM_TYPE generator, ecb, cbc, padded;
    } rows[] = {
        {"aes-192", 24, 16, CKM_AES_KEY_GEN, CKM_AES_ECB, CKM_AES_CBC, CKM_AES_CBC_PAD},
        {"camellia-256", 32, 16, CKM_CAMELLIA_KEY_GEN, CKM_CAMELLIA_ECB, CKM_CAMELLIA_CBC, CKM_CAMELLIA_CBC_PAD},
        {"des-ede3", 24, 8, CKM_DES3_KEY_GEN, CKM_DES3_ECB, CKM_DES3_CBC, CKM_DES3_CBC_PAD},
        {"des-ede", 16, 8, CKM_DES2_KEY_GEN, CKM_DES3_ECB, CKM_DES3_CBC, CKM_DES3_CBC_PAD},
        {"des-ede", 8, 8, CKM_DES_KEY_GEN, CKM_DES_ECB, CKM_DES_CBC, CKM_DES_CBC_PAD}, // with two equal keys
    };
    EidModule module;
    const Session session = module.open();
    for (const auto& row : rows) {
        SCOPED_TRACE(row.generator);
        const Attributes wanted = {{CKA_VALUE_LEN, row.keyLength},
                                   {CKA_SENSITIVE, false},
                                   {CKA_EXTRACTABLE, true},
                                   {CKA_ENCRYPT, true},
                                   {CKA_DECRYPT, true}};
        CK_MECHANISM generator = {row.generator, nullptr, 0};
        CK_OBJECT_HANDLE key = 0;
        ASSERT_EQ(CKR_OK, C_GenerateKey(session, &generator, templateOf(wanted).data(), wanted.size(), &key));
        const Bytes value = session.get(key, CKA_VALUE);
        ASSERT_EQ(row.keyLength, value.size());

        const Bytes iv(row.blockLength, 0x11);
        for (const Mechanism& mechanism : {Mechanism(row.ecb), {row.cbc, iv}, {row.padded, iv}}) {
            const Bytes expected = encipherByOpenssl(row.cipher + (mechanism.type == row.ecb ? "-ecb" : "-cbc"),
                                                     value + value, iv, mechanism.type == row.padded);
            EXPECT_EQ(expected, encipher(session, key, mechanism));
            EXPECT_EQ(kBlocks, session.decrypt(key, mechanism, expected).bytes);
        }
    }
}

// The tests of the card's keys have shown that the card deciphers what OpenSSL enciphers.
TEST(EidMechanisms, EncipherForTheCardsKey)
{
    EidModule module(withKey());
    const Session session = module.openAsUser();
    const Bytes oaep = memoryOf(CK_RSA_PKCS_OAEP_PARAMS{CKM_SHA256, CKG_MGF1_SHA256, CKZ_DATA_SPECIFIED, nullptr, 0});
    const std::pair<Mechanism, size_t> rows[] = {
        {CKM_RSA_PKCS, 0}, {{CKM_RSA_PKCS_OAEP, oaep}, 0}, {CKM_RSA_X_509, 256 - kBlocks.size()}};
    for (const auto& [mechanism, zeros] : rows) {
        const Bytes cryptogram = encipher(session, session.findOne(CKO_PUBLIC_KEY, kRsaKey), mechanism);
        EXPECT_EQ(Bytes(zeros) + kBlocks,
                  session.decrypt(session.findOne(CKO_PRIVATE_KEY, kRsaKey), mechanism, cryptogram).bytes);
    }
}

TEST(EidMechanisms, DrawRandomBytesAndRefuseWhatTheyLack)
{
    EidModule module;
    const Session session = module.open();
    module.card().takeCommands();
    Bytes first(32);
    Bytes second(32);
    EXPECT_EQ(CKR_OK, C_GenerateRandom(session, first.data(), first.size()));
    EXPECT_EQ(CKR_OK, C_GenerateRandom(session, second.data(), second.size()));
    EXPECT_NE(first, second);
    EXPECT_EQ(CKR_OK, C_GenerateRandom(session, first.data(), 0));
    EXPECT_EQ(CKR_ARGUMENTS_BAD, C_GenerateRandom(session + 1, nullptr, 1));
    EXPECT_EQ(CKR_SESSION_HANDLE_INVALID, C_GenerateRandom(session + 1, first.data(), 1));
    EXPECT_EQ(CKR_RANDOM_SEED_NOT_SUPPORTED, C_SeedRandom(session + 1, nullptr, 0));

    CK_ULONG length = 0;
    EXPECT_EQ(CKR_FUNCTION_NOT_SUPPORTED, C_GetOperationState(session, nullptr, &length));
    EXPECT_EQ(CKR_FUNCTION_NOT_SUPPORTED, C_SetOperationState(session, first.data(), first.size(), 0, 0));
    EXPECT_EQ(CKR_FUNCTION_NOT_SUPPORTED, C_SignRecoverInit(session, nullptr, 0));
    EXPECT_EQ(Commands{}, module.card().takeCommands());
}

TEST(EidMechanisms, AnswerTemplatesInTheirOwnWay)
{
    EidModule module;
    const Session session = module.open();
    EXPECT_EQ(CKR_TEMPLATE_INCONSISTENT, session.create({{CKA_LABEL, "no class"}}));
    EXPECT_EQ(CKR_TEMPLATE_INCOMPLETE, session.create({{CKA_CLASS, CKO_PUBLIC_KEY}}));
    EXPECT_EQ(CKR_KEY_TYPE_INCONSISTENT, session.create({{CKA_CLASS, CKO_PUBLIC_KEY}, {CKA_KEY_TYPE, CKK_EC}}));
    EXPECT_EQ(CKR_ATTRIBUTE_VALUE_INVALID, session.generateRsa(1024, {{CKA_LOCAL, true}}).code);
    EXPECT_EQ(
        CKR_SESSION_READ_ONLY,
        module.open(kReadOnly).generate(CKM_RSA_PKCS_KEY_PAIR_GEN, {{CKA_TOKEN, false}}, {{CKA_TOKEN, true}}).code);
}
