/// What the generations of the card module do differently in this room, as far as it is one condition.
#pragma once

struct crypto_generation
{
    /// Bytes may follow a certificate store: a card's file can be longer than what it holds.
    bool allowsBytesAfterStore;
    /// A certificate store passes over every certificate that is no root, when it is read and when one is added.
    bool storesOnlyRoots;
};

extern const crypto_generation kCryptoGeneration;
