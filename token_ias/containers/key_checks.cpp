/*
 * Checks RSA and EC key material before it is used, and derives an EC key's public point. For EC
 * keys the order is fixed: the curve is loaded into a context first, then the public or private
 * half, which is checked against that curve. Each context is local to one call or belongs to the
 * caller, so no state is shared.
 */
#include "token_ias/containers/key_checks.h"

#include "crypto/keys/ecc_key.h"
#include "md/card_wrapper.h"
#include "pkcs11/objects/ec_domain.h"
#include "pkcs11/slots/token.h"
#include "token/method_frame.h"
#include "token/objects/object_attributes.h"
#include "token/require.h"
#include "token_ias/ias_dialect.h"

namespace {

constexpr const char* kInconsistentEcKey = "ECC key attributes inconsistent.\n";

// An attribute that is missing and one that is empty are treated alike, and the log names the one
// concerned.
CByteRun RequireRun(const CP11Object& key, CK_ATTRIBUTE_TYPE type)
{
    const CByteRun value = GetRun(key, type);
    Require(value.size > 0, CKR_ATTRIBUTE_VALUE_INVALID, "Missing '%s' attribute value.\n", GetCkaName(type));
    return value;
}

CK_ULONG LoadCurve(const CP11Object& key, CECC& context)
{
    const CByteRun params = RequireRun(key, CKA_EC_PARAMS);
    // RunReported adds a line to the log for a value that was refused. Other codes come from other
    // causes and get no such line.
    RunReported([&] { LoadEcDomain(params.data, params.size, context); },
                [](CK_RV code) {
                    if (code == CKR_ATTRIBUTE_VALUE_INVALID)
                        LogPrint(LOG_ERROR, "Unexpected 'CKA_EC_PARAMS' attribute value.\n");
                });
    uint64_t keyBits = 0;
    Require(context.GetParam(ECC_P_KEY_BITS, &keyBits), CKR_HOST_MEMORY);
    return keyBits;
}

/// Loads CKA_EC_POINT or CKA_VALUE, which must fit the context's curve.
void LoadHalf(const CP11Object& key, CECC& context)
{
    if (key.GetULong(CKA_CLASS) == CKO_PUBLIC_KEY) {
        const CByteRun wrapped = RequireRun(key, CKA_EC_POINT);
        CBuffer point;
        // The error tells what was wrong: a point that can't be unwrapped is an invalid value,
        // while one that does not fit the curve makes the template inconsistent.
        Require(CMDWrapper::ParseEccPublicKey(wrapped.data, wrapped.size, &point), CKR_ATTRIBUTE_VALUE_INVALID);
        Require(context.SetAttribute(ECC_A_PUBLIC_POINT, point.GetData(), point.GetLength()), CKR_HOST_MEMORY);
        Require(context.CheckPublicKey(), CKR_TEMPLATE_INCONSISTENT, kInconsistentEcKey);
    } else {
        const CByteRun value = RequireRun(key, CKA_VALUE);
        Require(context.SetAttribute(ECC_A_PRIVATE_VALUE, value.data, value.size), CKR_HOST_MEMORY);
        Require(context.CheckPrivateKey(), CKR_TEMPLATE_INCONSISTENT, kInconsistentEcKey);
    }
}

CK_ULONG CheckEcKey(const CP11Object& key)
{
    CECC context;
    const CK_ULONG keyBits = LoadCurveLogged(key, context);
    LoadHalf(key, context);
    return keyBits;
}

} // namespace

// The material is checked before its size is compared with the token's bounds, as the size in bits
// comes out of that check.
CK_ULONG verifyImportedKey(const CP11Token& token, const CP11Object& key)
{
    CK_ULONG keyBits = 0;
    const auto work = [&] {
        const CK_KEY_TYPE keyType = key.GetULong(CKA_KEY_TYPE);
        // Anything but RSA is checked as an EC key, and so fails if it has no curve parameters.
        keyBits = keyType == CKK_RSA ? CheckRsaKey(key) : CheckEcKey(key);
        RequireKeySize(token, keyType, keyBits);
    };
    CMethodFrame(kIasDialect, __func__, &key, &keyBits).Run(work, LOG_LEAVE);
    return keyBits;
}

CK_ULONG LoadCurveLogged(const CP11Object& key, CECC& context)
{
    // The dump comes before the loading, so the log also shows parameters that are then refused.
    if (const CByteRun params = GetRun(key, CKA_EC_PARAMS); params.size > 0) {
        LogPrint(LOG_DEBUG, "CKA_EC_PARAMS :\n");
        LogDump(LOG_DEBUG, params.data, params.size);
    }
    return LoadCurve(key, context);
}

std::vector<uint8_t> GetPublicPoint(const CP11Object& ecKey)
{
    CECC context;
    LoadCurve(ecKey, context);
    LoadHalf(ecKey, context);
    // A public key has just had its point loaded, and the test stops there. For a private key the
    // point is computed from its value, and a failure means that value and curve do not go
    // together.
    Require(ecKey.GetULong(CKA_CLASS) == CKO_PUBLIC_KEY || context.DerivePublicPoint(), CKR_TEMPLATE_INCONSISTENT,
            kInconsistentEcKey);
    uint64_t length = 0;
    // The first call only asks for the length, for which the buffer is then made.
    RequireDone(context.GetAttribute(ECC_A_PUBLIC_POINT, nullptr, &length), context);
    std::vector<uint8_t> point(length);
    RequireDone(context.GetAttribute(ECC_A_PUBLIC_POINT, point.data(), &length), context);
    return point;
}
