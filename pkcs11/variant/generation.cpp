#include "pkcs11/generation.h"

const pkcs11_generation kPkcs11Generation = {
    /*libraryVersion=*/{2, 20},
    /*tokenAnswersParallelFunctions=*/true,
    /*allowsReadableSessionKeys=*/true,
    /*storesKeyLinks=*/true,
    /*readOnlySessionCode=*/CKR_SESSION_READ_ONLY_EXISTS,
    /*longestMakerWord=*/32,
};
