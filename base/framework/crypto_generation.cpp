#include "crypto/generation.h"

const crypto_generation kCryptoGeneration = {
    /*allowsBytesAfterStore=*/false,
    /*showsOnlyRoots=*/true,
};
