/// What the generations of the card module do differently in this room, as far as it is one condition.
#pragma once

struct crypto_generation
{
    /// Bytes may follow a certificate store: a card's file can be longer than what it holds.
    bool allowsBytesAfterStore;
    /// A certificate store shows and takes only roots. What else its file has stays there.
    bool showsOnlyRoots;
};

extern const crypto_generation kCryptoGeneration;
