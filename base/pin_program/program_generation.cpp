#include "uipinprovider/generation.h"

const program_generation kProgramGeneration = {
    /*version=*/"1.6.24.0307",
    /*customerWithLogo=*/"QIR",
    /*complainsOfNewValuesLast=*/false,
};
