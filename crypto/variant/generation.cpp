#include "crypto/generation.h"

const crypto_generation kCryptoGeneration = {
    /*allowsBytesAfterStore=*/true,
    /*showsOnlyRoots=*/false,
};
