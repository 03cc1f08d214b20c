#include "tests/md/filled_card.h"

#include "crypto/mbedtls_rsa.h"
#include "tests/card/card_crypto.h"

#include <gtest/gtest.h>

namespace {

constexpr struct
{
    unsigned bits;
    mbedtls_ecp_group_id id;
    const char* oid;
} kCurves[] = {
    {224, MBEDTLS_ECP_DP_SECP224R1, "1.3.132.0.33"}, {256, MBEDTLS_ECP_DP_SECP256R1, "1.2.840.10045.3.1.7"},
    {384, MBEDTLS_ECP_DP_SECP384R1, "1.3.132.0.34"}, {512, MBEDTLS_ECP_DP_BP512R1, "1.3.36.3.3.2.8.1.1.13"},
    {521, MBEDTLS_ECP_DP_SECP521R1, "1.3.132.0.35"},
};

CByteRun runOf(const Bytes& bytes) { return {bytes.empty() ? nullptr : bytes.data(), bytes.size()}; }

} // namespace

RsaTestKey::RsaTestKey(unsigned bits) : m_bits(bits)
{
    CardRandom random({0x01});
    mbedtls_rsa_context key;
    mbedtls_rsa_init(&key);
    EXPECT_EQ(0, mbedtls_rsa_gen_key(&key, CardRandom::fill, &random, bits, 65537));
    for (const mbedtls_mpi* number : {&key.N, &key.E, &key.D, &key.P, &key.Q, &key.DP, &key.DQ, &key.QP}) {
        Bytes& bytes = m_numbers.emplace_back(mbedtls_mpi_size(number));
        mbedtls_mpi_write_binary(number, bytes.data(), bytes.size());
    }
    mbedtls_rsa_free(&key);
}

MD_RSA_KEY_DATA RsaTestKey::data() const
{
    const auto at = [this](size_t position) { return runOf(m_numbers[position]); };
    return {0, m_bits, at(0), at(1), at(2), at(3), at(4), at(5), at(6), at(7), false};
}

EcTestKey::EcTestKey(unsigned size, Bytes value) : bits(size), privateValue(std::move(value))
{
    for (const auto& row : kCurves)
        if (row.bits == bits) {
            const CurveParameters numbers = curveParameters(row.id);
            curve = {{}, {numbers.p}, {numbers.a}, {numbers.b}, {numbers.g}, {numbers.order}, {numbers.cofactor}};
            strcpy(curve.oid, row.oid);
            point = publicPoint(row.id, privateValue);
        }
}

MD_ECC_KEY_DATA EcTestKey::data() const { return {0, curve, runOf(point), runOf(privateValue), false}; }

Bytes noise(size_t length) { return CardRandom(twoBytes(length)).draw(length); }

MD_CONTAINER_INFO containerRequest(uint8_t family, uint64_t bits, uint8_t usage)
{
    MD_CONTAINER_INFO request;
    request.keyType = family;
    request.keyBits = bits;
    request.maySign = usage & kUsageSign;
    request.mayDecipher = usage & kUsageDecipher;
    request.mayGenerate = usage & kUsageGenerate;
    request.mayImport = usage & kUsageImport;
    return request;
}

FilledCard::FilledCard(const IasProfile& profile, const std::string& state, PinPadMode pinPad)
    : WrappedCard(profile, state, pinPad)
{
    EXPECT_EQ(0u, verify());
    takeCommands();
}

void FilledCard::reopen()
{
    insert();
    ASSERT_NE(nullptr, card);
    EXPECT_EQ(0u, verify());
}

unsigned long FilledCard::store(const char* directory, const char* file, const Bytes& content, unsigned long access)
{
    uint64_t size = 0;
    return errorOf(wrapper().ComputeFileSize(directory, file, content.data(), content.size(), &size) &&
                   wrapper().CreateFile(directory, file, size, access) && write(directory, file, content) == 0);
}

unsigned long FilledCard::write(const char* directory, const char* file, const Bytes& content)
{
    return errorOf(wrapper().WriteFile(directory, file, content.data(), content.size()));
}

Bytes FilledCard::read(const char* directory, const char* file)
{
    CBuffer content("BAD0");
    (void)wrapper().ReadFile(directory, file, &content);
    return bytesOf(content);
}

std::string FilledCard::list(const char* directory)
{
    CBuffer names;
    EXPECT_TRUE(wrapper().EnumFiles(directory, &names));
    std::string text(names.GetData(), names.GetData() + names.GetLength());
    text.erase(text.find_last_not_of('\0') + 1);
    std::replace(text.begin(), text.end(), '\0', ' ');
    return text;
}

std::string FilledCard::fcpValue(const char* directory, const char* file, uint32_t value)
{
    const CChannelLocker locker = lock();
    const c_ias_file_info* entry = card->get_file_info_list()->find(directory, file);
    c_ias_fcp fcp;
    const uint8_t* data = nullptr;
    uint64_t length = 0;
    const bool told =
        entry != nullptr && applet().select_file(0x3F00) && applet().select_file(entry->get_directory_id(), &fcp) &&
        (file == nullptr || applet().select_file(entry->get_file_id(), &fcp)) && fcp.get_bytes(value, &data, &length);
    return told ? ToHexText(data, length) : "nothing";
}

unsigned long FilledCard::reserve(uint8_t family, uint64_t bits, uint8_t usage)
{
    made = containerRequest(family, bits, usage);
    if (!wrapper().GetFreeContainer(&made))
        return wrapper().GetLastError();
    snprintf(made.name, sizeof made.name, "key %d", made.containerIndex);
    return errorOf(wrapper().CMapCreateContainer(&made));
}

template <typename KeyData>
unsigned long FilledCard::fill(KeyData data, uint8_t family, uint64_t bits, uint8_t usage, MD_KOV_DATA* origin)
{
    if (const unsigned long error = reserve(family, bits, usage))
        return error;
    data.keyReference = made.keyReference;
    const uint32_t operation = usage & kUsageImport ? MD_KEY_IMPORT : MD_KEY_GENERATE;
    return errorOf(wrapper().CreateContainerKey(made.containerIndex, operation, &data, origin, 2));
}

unsigned long FilledCard::import(const RsaTestKey& key)
{
    return fill(key.data(), kKeyKindRsa, key.data().keyBits, kImportedExchangeKey, nullptr);
}

unsigned long FilledCard::import(const EcTestKey& key)
{
    return fill(key.data(), kKeyKindEcc, key.bits, kImportedExchangeKey, nullptr);
}

unsigned long FilledCard::generateRsa(unsigned bits, uint8_t usage, MD_KOV_DATA* origin)
{
    MD_RSA_KEY_DATA data;
    data.keyBits = bits;
    return fill(data, kKeyKindRsa, bits, usage, origin);
}

unsigned long FilledCard::generateEc(unsigned bits, uint8_t usage, MD_KOV_DATA* origin)
{
    MD_ECC_KEY_DATA data;
    data.params = EcTestKey(bits).curve;
    return fill(data, kKeyKindEcc, bits, usage, origin);
}

unsigned long FilledCard::destroy(uint8_t index)
{
    return errorOf((wrapper().DestroyContainer(index) || wrapper().GetLastError() == kScardFileNotFound) &&
                   wrapper().CMapDestroyContainer(index));
}

std::vector<MD_CONTAINER_INFO> FilledCard::containers()
{
    uint64_t count = 0;
    EXPECT_TRUE(wrapper().GetContainersInfo(nullptr, &count));
    std::vector<MD_CONTAINER_INFO> all(count);
    EXPECT_TRUE(wrapper().GetContainersInfo(all.data(), &count));
    return all;
}

bool FilledCard::signsWith(uint8_t index, const EcTestKey& key)
{
    const Bytes hash = noise(32);
    Bytes signature(64);
    uint64_t length = signature.size();
    return wrapper().SignData(index, "ECDSA_SHA256", hash.data(), hash.size(), signature.data(), &length) &&
           ecdsaVerify(MBEDTLS_ECP_DP_SECP256R1, key.point, hash, signature);
}
