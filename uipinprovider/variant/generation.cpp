#include "uipinprovider/generation.h"

const program_generation kProgramGeneration = {
    /*version=*/"2.7.25.0728",
    /*customerWithLogo=*/nullptr,
    /*complainsOfNewValuesLast=*/true,
};
