/// The public key of a container, as the card tells it.
#pragma once

#include "md/card_wrapper.h"
#include "pkcs11/objects/object.h"

#include <optional>
#include <string>
#include <vector>

struct card_public_key
{
    CK_KEY_TYPE keyType = CKK_RSA;
    uint8_t keyReference = 0;
    std::vector<uint8_t> value; // the modulus, or the point
    std::vector<uint8_t> exponent;
    std::string curve; // its dotted identifier
};

/// For CKK_RSA or CKK_EC. Nothing on failure, whose reason is the wrapper's last error.
[[nodiscard]] std::optional<card_public_key> ReadCardPublicKey(CMDWrapper& wrapper, uint8_t containerIndex,
                                                               CK_KEY_TYPE keyType);

/// Gives an object of the pair its modulus and exponent, or its curve; a public one also its point.
void ApplyCardPublicKey(const card_public_key& key, CP11Object& half);

/// The type of a container with this key; kNoContainerType for a point of an unknown size.
[[nodiscard]] CK_ULONG ChooseContainerType(const card_public_key& key, bool isExchange);
