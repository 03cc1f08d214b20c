#include "pkcs11/generation.h"

const pkcs11_generation kPkcs11Generation = {
    /*libraryVersion=*/{2, 1},
    /*tokenAnswersParallelFunctions=*/false,
    /*allowsReadableSessionKeys=*/false,
    /*storesKeyLinks=*/false,
    /*readOnlySessionCode=*/CKR_SESSION_READ_ONLY,
    /*longestMakerWord=*/63,
};
