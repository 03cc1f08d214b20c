#include "pinui/generation.h"

#include "pinui/ui_pin_params.h"

const pinui_generation kPinuiGeneration = {
    /*lastParam=*/UI_CACHE_PIN_PP_ACTIVE,
    /*knownOperationBits=*/UINT64_MAX,
    /*readsSignedNumbers=*/true,
    /*sendsEarlyFinal=*/true,
    /*listenFailure=*/"Listen [ 0x%.8lx ( %d ) ].\n",
};
