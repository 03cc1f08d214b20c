/// The checks and attributes of keys that a card is to import or generate. Failures are logged and thrown as
/// CP11Exception.
#pragma once

#include "token/containers/key_container.h"

#include <initializer_list>

class CObjectFiller;
class CP11Token;

/// Checks the numbers of an RSA private key against each other, and returns its size in bits.
CK_ULONG CheckRsaKey(const CP11Object& key);

/// CKR_KEY_SIZE_RANGE for a size outside the token's bounds for RSA or EC keys.
void RequireKeySize(const CP11Token& token, CK_KEY_TYPE keyType, CK_ULONG keyBits);

/// For a private key that the card has taken over: leaves the object with what one has that is read from the card.
void WipeSecrets(CP11PrivateKey& key);
/// The public half of an imported RSA key, which stays hidden until the application brings it too.
[[nodiscard]] std::unique_ptr<CP11PublicKey> DeriveHiddenPublicKey(const CP11PrivateKey& rsaKey);
/// Fills in what follows from the values of the container's two RSA keys, and gives both the label of the private one,
/// or else the container's name.
void CompleteImportedPair(const CKeyContainer& container, const CObjectFiller& filler);

constexpr uint64_t kUsualExponent = 65537;

/// Gives both templates of an RSA pair the usual exponent when the public one names none. CKR_ATTRIBUTE_VALUE_INVALID
/// when it names one that the card can't generate keys with. The given one is logged at this level.
void SettleExponent(CP11Object& publicKey, CP11Object& privateKey, std::initializer_list<uint64_t> offered,
                    uint64_t logLevel);

/// Marks the container's two keys as made on the card, and fills in what follows from their values. A key that was
/// given no identifier takes the other one's.
void CompleteGeneratedPair(const CKeyContainer& container, CK_MECHANISM_TYPE mechanism, const CObjectFiller& filler);
