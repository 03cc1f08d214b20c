/// The values of CKA_CONTAINER_TYPE: a container's algorithm, the size of its curve, and what its key is for.
#pragma once

#include "pkcs11/objects/container.h"

// Besides the two types of RSA keys.
constexpr CK_ULONG CKCT_ECDSA_224 = 23;
constexpr CK_ULONG CKCT_ECDSA_256 = 24;
constexpr CK_ULONG CKCT_ECDSA_384 = 25;
constexpr CK_ULONG CKCT_ECDSA_512 = 26;
constexpr CK_ULONG CKCT_ECDSA_521 = 27;
constexpr CK_ULONG CKCT_ECDHE_224 = 28;
constexpr CK_ULONG CKCT_ECDHE_256 = 29;
constexpr CK_ULONG CKCT_ECDHE_384 = 30;
constexpr CK_ULONG CKCT_ECDHE_512 = 31;
constexpr CK_ULONG CKCT_ECDHE_521 = 32;

/// For a key that no type fits.
constexpr CK_ULONG kNoContainerType = 0;

struct container_type
{
    CK_ULONG type;
    const char* name;
    CK_KEY_TYPE keyType;
    CK_ULONG curveBits; // 0 for RSA, whose containers take keys of every size
    bool isExchange;
};

/// Null for any other number.
[[nodiscard]] const container_type* FindContainerType(CK_ULONG type);
/// The size counts for EC keys only; kNoContainerType when no curve has it.
[[nodiscard]] CK_ULONG ChooseContainerType(CK_KEY_TYPE keyType, CK_ULONG keyBits, bool isExchange);
/// The size of the curve whose uncompressed points have this length; 0 when there is none.
[[nodiscard]] CK_ULONG GetCurveBitsOfPoint(CK_ULONG pointLength);
[[nodiscard]] bool IsExchangeType(CK_ULONG type);

/// The type for the same key with the other use; all bits set for an unknown type.
[[nodiscard]] CK_ULONG getPairedContainerType(CK_ULONG type);
void logContainerType(CK_ULONG type);
