/*
 * Derives attributes from what an object already holds: hashes for identifiers and check values,
 * fields of a parsed certificate, and lengths. fillObject picks the method by CKA_CLASS, and each
 * method runs in a frame of its own, so an object that comes through fillObject passes two nested
 * frames. Byte values are tested with IsMissing and written with Fill, which throws on failure.
 * Nothing is rolled back: attributes filled before a failure stay.
 */
#include "token/objects/object_filler.h"

#include "crypto/digest.h"
#include "pkcs11/objects/secret_key_types.h"
#include "token/method_frame.h"
#include "token/objects/certificate_fields.h"
#include "token/require.h"

namespace {

using Bytes = std::vector<uint8_t>;

constexpr size_t kCheckValueLength = 3;
// As an upper limit this never shortens a value.
constexpr size_t kWholeField = SIZE_MAX;
constexpr CK_ULONG kUnspecifiedCategory = 0;

/// The attributes that are fields of the certificate, or their beginnings.
constexpr struct
{
    CK_ATTRIBUTE_TYPE attribute;
    uint32_t field;
    // The most bytes to keep. For the dates it is the size of a CK_DATE, four characters for the
    // year and two each for month and day, so whatever follows them in the field is dropped.
    size_t length;
} kCertificateFields[] = {
    {CKA_ISSUER, X509_ISSUER | X509_NAME_DER, kWholeField},
    {CKA_SUBJECT, X509_SUBJECT | X509_NAME_DER, kWholeField},
    {CKA_SERIAL_NUMBER, X509_SERIAL_DER, kWholeField},
    {CKA_START_DATE, X509_NOT_BEFORE, sizeof(CK_DATE)},
    {CKA_END_DATE, X509_NOT_AFTER, sizeof(CK_DATE)},
    {CKA_HASH_OF_SUBJECT_PUBLIC_KEY, X509_SUBJECT_KEY_ID, kWholeField},
    {CKA_HASH_OF_ISSUER_PUBLIC_KEY, X509_AUTHORITY_KEY_ID, kWholeField},
};

CK_ULONG GetLength(const CP11Object& object, CK_ATTRIBUTE_TYPE type)
{
    CK_ULONG length = 0;
    object.GetBytes(type, &length);
    return length;
}

bool IsMissing(const CP11Object& object, CK_ATTRIBUTE_TYPE type) { return GetLength(object, type) == 0; }

Bytes GetValue(const CP11Object& object, CK_ATTRIBUTE_TYPE type)
{
    // For an empty attribute both ends of the range are the same pointer, which gives an empty
    // vector.
    const uint8_t* value = object.GetBytes(type);
    return {value, value + GetLength(object, type)};
}

void LogFilled(CK_ATTRIBUTE_TYPE type)
{
    if (IsLogging(LOG_DEBUG))
        LogPrint(LOG_DEBUG, "Filled '%s' attribute value :\n", GetCkaName(type));
}

template <typename Value>
void Fill(CP11Object& object, CK_ATTRIBUTE_TYPE type, const Value& value)
{
    // Logged only after the object has taken the value, so the log shows no attribute that was
    // refused.
    Require(object.SetBytes(type, value.data(), value.size()), CKR_GENERAL_ERROR);
    LogFilled(type);
    LogDump(LOG_DEBUG, value.data(), value.size());
}

/// Nothing for no data.
Bytes Sha1(const Bytes& data)
{
    // Without this, all keys that lack the hashed attribute would get the same identifier, the
    // hash of nothing.
    if (data.empty())
        return {};
    const CSHA1 digest(data.data(), data.size());
    // The call without a buffer returns the size and the next one writes the hash. The round
    // brackets matter: braces would make a vector of one byte with that value.
    Bytes hash(digest.GetResult(nullptr, DIGEST_FORMAT_RAW));
    digest.GetResult(hash.data(), DIGEST_FORMAT_RAW);
    return hash;
}

void FillFromCertificate(CP11Object& object)
{
    const Bytes der = GetValue(object, CKA_VALUE);
    // Parsed before the first write, so a value that is no certificate leaves the object
    // unchanged.
    const asn_x509_ptr certificate = ParseCertificate(object, CKR_DATA_INVALID);
    const auto fillBeginning = [&](CK_ATTRIBUTE_TYPE type, Bytes value, size_t length) {
        // Shortens but never lengthens: a SHA-1 of 20 bytes with a limit of 3 keeps its first 3,
        // and a shorter value stays whole. A field that the certificate lacks comes out empty and
        // is not written at all.
        value.resize(std::min(value.size(), length));
        if (!value.empty())
            Fill(object, type, value);
    };

    object.SetULong(CKA_CERTIFICATE_CATEGORY, kUnspecifiedCategory);
    if (IsMissing(object, CKA_CHECK_VALUE))
        fillBeginning(CKA_CHECK_VALUE, Sha1(der), kCheckValueLength);
    // The identifier is the whole SHA-1 of the certificate's public key, not of the certificate,
    // and only X.509 certificates get one.
    if (IsMissing(object, CKA_ID) && object.GetULong(CKA_CERTIFICATE_TYPE) == CKC_X_509)
        fillBeginning(CKA_ID, Sha1(GetCertificateKey(*certificate).value), kWholeField);
    for (const auto& row : kCertificateFields)
        if (IsMissing(object, row.attribute))
            fillBeginning(row.attribute, GetCertificateField(*certificate, row.field), row.length);
}

void FillFromSecret(CP11Object& key)
{
    CK_ULONG length = 0;
    const uint8_t* value = key.GetBytes(CKA_VALUE, &length);
    // A length that is already set is kept, even if it differs from the value's. A value of 24
    // bytes without one gets 24, logged as 0x00000018.
    if (key.GetULong(CKA_VALUE_LEN) == 0 && length > 0) {
        Require(key.SetULong(CKA_VALUE_LEN, length), CKR_GENERAL_ERROR);
        LogFilled(CKA_VALUE_LEN);
        CLogIndent indent;
        LogPrint(LOG_DEBUG, "0x%.8lx\n", length);
    }
    if (!IsMissing(key, CKA_CHECK_VALUE))
        return;
    const std::unique_ptr<CKeySymetric> cipher = GetSecretKeyType(key.GetULong(CKA_KEY_TYPE)).make();
    if (length > 0) {
        // The cipher must hold the key before the check value is computed with it. A key without a
        // value gets neither a length nor a check value.
        RequireDone(cipher->SetAttribute(SYM_A_VALUE, value, length), *cipher);
        Fill(key, CKA_CHECK_VALUE, ComputeCheckValue(*cipher));
    }
}

} // namespace

void CObjectFiller::fillObject(CP11Object& object) const
{
    CMethodFrame(m_dialect, __func__, &object).FailsWith(m_dialect.dashFailure).Run([&] {
        switch (object.GetULong(CKA_CLASS)) {
        case CKO_DATA:
            return fillDataObject(object);
        case CKO_CERTIFICATE:
            return fillCertificate(object);
        case CKO_PUBLIC_KEY:
            return fillPublicKey(object);
        case CKO_PRIVATE_KEY:
            return fillPrivateKey(object);
        case CKO_SECRET_KEY:
            return fillSecretKey(object);
        default:
            throw CP11Exception(CKR_FUNCTION_NOT_SUPPORTED);
        }
    });
}

void CObjectFiller::fillDataObject(CP11Object& object) const
{
    // There is nothing to derive for a data object; the empty frame only makes the call show up
    // like the others.
    CMethodFrame(m_dialect, __func__, &object).Run([] {});
}

void CObjectFiller::fillCertificate(CP11Object& certificate) const
{
    CMethodFrame(m_dialect, __func__, &certificate).FailsWith(m_dialect.dashFailure).Run([&] {
        FillFromCertificate(certificate);
    });
}

void CObjectFiller::fillPrivateKey(CP11Object& key) const
{
    CMethodFrame(m_dialect, __func__, &key).Run([&] {
        // An EC key has no modulus, so Sha1 returns nothing and the identifier stays empty.
        if (IsMissing(key, CKA_ID))
            Fill(key, CKA_ID, Sha1(GetValue(key, CKA_MODULUS)));
    });
}

void CObjectFiller::fillPublicKey(CP11Object& key, const CP11Object* privateKey) const
{
    CMethodFrame(m_dialect, __func__, &key).Run([&] {
        // Computed even when the key has an identifier, because the comparison below needs it to
        // tell a derived identifier from a chosen one.
        const Bytes ownId = Sha1(getKeyIdSource(key));
        if (IsMissing(key, CKA_ID))
            Fill(key, CKA_ID, ownId);
        // An identifier chosen by the application differs from the hash and is kept. A key without
        // source bytes has an empty identifier and an empty hash; these are equal, so it takes
        // over the private key's identifier as well.
        if (privateKey != nullptr && !IsMissing(*privateKey, CKA_ID) && GetValue(key, CKA_ID) == ownId)
            Fill(key, CKA_ID, GetValue(*privateKey, CKA_ID));
        // Counts whole bytes: a modulus of 256 bytes gives 2048 bits.
        if (key.GetULong(CKA_KEY_TYPE) == CKK_RSA && key.GetULong(CKA_MODULUS_BITS) == 0)
            key.SetULong(CKA_MODULUS_BITS, 8 * GetLength(key, CKA_MODULUS));
    });
}

void CObjectFiller::fillSecretKey(CP11Object& key) const
{
    CMethodFrame(m_dialect, __func__, &key).FailsWith(m_dialect.dashFailure).Run([&] { FillFromSecret(key); });
}

// An override changes the identifiers of public keys only, as fillPrivateKey hashes CKA_MODULUS
// directly.
std::vector<uint8_t> CObjectFiller::getKeyIdSource(const CP11Object& publicKey) const
{
    return GetValue(publicKey, CKA_MODULUS);
}
