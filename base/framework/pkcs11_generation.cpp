#include "pkcs11/generation.h"

const pkcs11_generation kPkcs11Generation = {
    /*libraryVersion=*/{2, 1},
    /*tokenAnswersParallelFunctions=*/false,
};
