#include "pkcs11/generation.h"

const pkcs11_generation kPkcs11Generation = {
    /*libraryVersion=*/{2, 20},
    /*tokenAnswersParallelFunctions=*/true,
};
