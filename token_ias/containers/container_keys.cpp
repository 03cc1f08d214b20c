// A key gets into a reserved container: the card imports it, or generates it.

#include "crypto/keys/ec_curve_table.h"
#include "crypto/keys/ec_params.h"
#include "token/card_token.h"
#include "token/containers/new_keys.h"
#include "token/objects/object_attributes.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/containers/card_public_key.h"
#include "token_ias/containers/containers.h"
#include "token_ias/ias_dialect.h"
#include "token_ias/variant/container_rules.h"

#include <cstdio>

namespace {

/// With the numbers that the object has.
MD_RSA_KEY_DATA DescribeRsaKey(const CKeyContainer& container, const CP11Object& privateKey, CK_ULONG keyBits)
{
    MD_RSA_KEY_DATA key;
    // The number comes back through the same accessor with which ReadKeys stores the card's key
    // reference.
    key.keyReference = container.GetBool(CKA_CONTAINER_KEY_NUMBER);
    key.keyBits = keyBits;
    key.modulus = GetRun(privateKey, CKA_MODULUS);
    key.publicExponent = GetRun(privateKey, CKA_PUBLIC_EXPONENT);
    key.privateExponent = GetRun(privateKey, CKA_PRIVATE_EXPONENT);
    key.prime1 = GetRun(privateKey, CKA_PRIME_1);
    key.prime2 = GetRun(privateKey, CKA_PRIME_2);
    key.exponent1 = GetRun(privateKey, CKA_EXPONENT_1);
    key.exponent2 = GetRun(privateKey, CKA_EXPONENT_2);
    key.coefficient = GetRun(privateKey, CKA_COEFFICIENT);
    return key;
}

MD_BUFFER MakeBuffer(const std::vector<uint8_t>& bytes) { return {bytes, bytes.size()}; }

/// With the curve alone. The card takes named curves only, also when the object spells out their parameters.
MD_ECC_KEY_DATA DescribeEcKey(const CKeyContainer& container, const CP11Object& publicKey)
{
    const CByteRun encoded = GetRun(publicKey, CKA_EC_PARAMS);
    const asn_ec_params_ptr given(asn_ec_params_init(encoded.data, encoded.size));
    // Parameters that cannot be decoded and a curve that the table does not have both end as null,
    // and so in the same error below.
    const asn_ec_curve* curve = given ? asn_ec_find_curve(asn_ec_params_find_curve(given.get())) : nullptr;
    Require(curve != nullptr, CKR_DOMAIN_PARAMS_INVALID);

    MD_ECC_KEY_DATA key;
    key.keyReference = container.GetBool(CKA_CONTAINER_KEY_NUMBER);
    // The identifier comes from the table, not from the object, so it is there even when the
    // object spells the curve out. GenerateEcKey looks the curve up again by this text.
    snprintf(key.params.oid, sizeof key.params.oid, "%s", curve->oid);
    key.params.p = MakeBuffer(given->p);
    key.params.a = MakeBuffer(given->a);
    key.params.b = MakeBuffer(given->b);
    key.params.g = MakeBuffer(given->g);
    key.params.n = MakeBuffer(given->n);
    // The cofactor may be absent from the parameters; it then goes to the card as the single byte
    // 1.
    key.params.h = MakeBuffer(given->h.value_or(std::vector<uint8_t>{1}));
    // The point and the private value are not set here: an import adds them, and a generation has
    // none to give.
    return key;
}

/// How a key is generated, beside what its record says.
struct generation
{
    // Both references and the origin pointer are borrowed from the caller, so this must not
    // outlive the call that built it.
    CMDWrapper& wrapper;
    const CKeyContainer& container;
    MD_KOV_DATA* origin; // null when no record of the key's origin is wanted
    CK_ULONG originVersion;

    // Takes the key data by value, so that setting the container's kind leaves the caller's copy
    // alone; GenerateEcKey still reads its own afterwards.
    template <typename KeyData>
    bool Run(KeyData key) const
    {
        key.isSignatureContainer = !IsExchangeType(container.GetType());
        return wrapper.CreateContainerKey(container.GetIndex(), MD_KEY_GENERATE, &key, origin, originVersion);
    }
};

// The wanted size comes from the public half, since there is no modulus yet whose length could
// tell it. A card that answers kScardUnexpected is taken to refuse that size, and any other
// failure counts as a device error.
void GenerateRsaKey(const generation& how, const CP11Object& publicKey, const CP11Object& privateKey)
{
    if (!how.Run(DescribeRsaKey(how.container, privateKey, publicKey.GetULong(CKA_MODULUS_BITS))))
        throw CP11Exception(how.wrapper.GetLastError() == kScardUnexpected ? CKR_KEY_SIZE_RANGE : CKR_DEVICE_ERROR);
}

void GenerateEcKey(const generation& how, CP11Object& publicKey, CP11Object& privateKey)
{
    const MD_ECC_KEY_DATA key = DescribeEcKey(how.container, publicKey);
    Require(how.Run(key), CKR_DEVICE_ERROR);
    uint64_t length = 0;
    // Both halves get the encoded identifier in place of the parameters that the caller gave, so a
    // curve that was spelled out is named from here on.
    const uint8_t* namedCurve = asn_ec_curve_oid_der(asn_ec_curve_by_oid_text(key.params.oid), &length);
    for (CP11Object* object : {&publicKey, &privateKey})
        object->SetBytes(CKA_EC_PARAMS, namedCurve, length);
}

} // namespace

// Owns the key from the start, so a failure destroys it and the container keeps the private key it
// had. The public half is not touched here, because createContainer has already put a copy of it
// into the container.
void CContainers::importTokenContainerKey(CKeyContainer& container, std::unique_ptr<CP11PrivateKey> rsaKey)
{
    const auto work = [&] {
        Require(rsaKey->GetULong(CKA_KEY_TYPE) == CKK_RSA, CKR_KEY_TYPE_INCONSISTENT);
        // The size follows from the length of the modulus: 256 bytes make 2048 bits.
        const MD_RSA_KEY_DATA key = DescribeRsaKey(container, *rsaKey, 8 * GetRun(*rsaKey, CKA_MODULUS).size);
        Require(m_card.MakeWrapper().CreateContainerKey(container.GetIndex(), MD_KEY_IMPORT, &key, nullptr, 0),
                CKR_DEVICE_ERROR);
        container.SetPublicValue(static_cast<const uint8_t*>(key.modulus.data), key.modulus.size);
        // The secrets may go only after the card has taken them, because the key data was built
        // from this object. They must go before the object joins the container, which needs just
        // the public attributes from then on.
        WipeSecrets(*rsaKey);
        container.ReplacePrivateKey(std::move(rsaKey));
    };
    CMethodFrame(kIasDialect, __func__, &container, rsaKey.get()).Run(work, LOG_LEAVE);
}

// Unlike the RSA import, this one takes both halves, because the curve and the point come from the
// public one and only the secret number from the private one.
void CContainers::importTokenContainerKey(CKeyContainer& container, std::unique_ptr<CP11PublicKey> ecPublicKey,
                                          std::unique_ptr<CP11PrivateKey> ecPrivateKey)
{
    const auto work = [&] {
        MD_ECC_KEY_DATA key = DescribeEcKey(container, *ecPublicKey);
        const CByteRun wrapped = GetRun(*ecPublicKey, CKA_EC_POINT);
        CBuffer point;
        // CKA_EC_POINT holds the point in an encoded wrapping; the card and the container's public
        // value get the bare point.
        Require(CMDWrapper::ParseEccPublicKey(wrapped.data, wrapped.size, &point), CKR_ATTRIBUTE_VALUE_INVALID);
        key.point = {point.GetData(), point.GetLength()};
        key.privateValue = GetRun(*ecPrivateKey, CKA_VALUE);
        Require(m_card.MakeWrapper().CreateContainerKey(container.GetIndex(), MD_KEY_IMPORT, &key, nullptr, 0),
                CKR_DEVICE_ERROR);
        container.SetPublicValue(point.GetData(), point.GetLength());
        // As with RSA, the private half is wiped between the import and its move into the
        // container.
        WipeSecrets(*ecPrivateKey);
        container.ReplacePrivateKey(std::move(ecPrivateKey));
        container.ReplacePublicKey(std::move(ecPublicKey));
    };
    CMethodFrame(kIasDialect, __func__, &container, ecPublicKey.get(), ecPrivateKey.get()).Run(work, LOG_LEAVE);
}

void CContainers::generateTokenContainerKey(CKeyContainer& container, std::unique_ptr<CP11PublicKey> publicKey,
                                            std::unique_ptr<CP11PrivateKey> privateKey)
{
    const auto work = [&] {
        const CK_KEY_TYPE keyType = privateKey->GetULong(CKA_KEY_TYPE);
        // Checked before the card is asked for anything, because the branch below takes every type
        // but CKK_RSA as EC.
        Require(keyType == CKK_RSA || keyType == CKK_EC, CKR_KEY_TYPE_INCONSISTENT);
        CMDWrapper wrapper = m_card.MakeWrapper();
        MD_KOV_DATA origin;
        // With CKF_EX_NO_KOV the pointer is null, which asks for no origin record and also skips
        // storing one below.
        const generation how = {wrapper, container, m_card.HasException(CKF_EX_NO_KOV) ? nullptr : &origin,
                                m_token.GetULong(CKA_IAS_KOV_VERSION)};
        if (keyType == CKK_RSA)
            GenerateRsaKey(how, *publicKey, *privateKey);
        else
            GenerateEcKey(how, *publicKey, *privateKey);
        // A key behind the signature PIN needs a login for each use, and the attribute tells
        // applications so.
        if (isSignaturePinKey(wrapper, container.GetIndex()))
            privateKey->SetBool(CKA_ALWAYS_AUTHENTICATE, CK_TRUE);

        // A slot that takes no imported keys keeps its own size or curve, so the card has the last word.
        const auto key = ReadCardPublicKey(wrapper, container.GetIndex(), keyType);
        Require(key.has_value(), CKR_DEVICE_ERROR);
        ApplyCardPublicKey(*key, *publicKey);
        ApplyCardPublicKey(*key, *privateKey);
        // Only the size may change here: the container keeps its kind, exchange or signature,
        // while the card's key decides the rest.
        container.SetULong(CKA_CONTAINER_TYPE, ChooseContainerType(*key, IsExchangeType(container.GetType())));
        container.SetPublicValue(key->value.data(), key->value.size());

        if (how.origin != nullptr)
            SetInternally(*privateKey, CKA_PRIVATE_KEY_ORIGIN_VERIFY_DATA, origin.output.data(), origin.output.size());
        // Released only now, because the line above still reads the origin's output.
        CMDWrapper::Release(&origin);
        // The halves join the container last, so a failure in any step above leaves it without a
        // half-described pair.
        container.ReplacePrivateKey(std::move(privateKey));
        container.ReplacePublicKey(std::move(publicKey));
    };
    CMethodFrame(kIasDialect, __func__, &container, publicKey.get(), privateKey.get()).Run(work, LOG_LEAVE);
}
