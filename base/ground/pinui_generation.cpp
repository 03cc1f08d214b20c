#include "pinui/generation.h"
#include "pinui/ui_pin_params.h"

// There is no first change, no signature PIN and no PIN cache.
const pinui_generation kPinuiGeneration = {
    /*lastParam=*/UI_PIN_PP_VALUE_NEW,
    /*knownOperationBits=*/
    ~(UI_PIN_PP_OP_FIRST_CHANGE | UI_PIN_PP_FLAG_SIGNATURE_PIN | UI_PIN_PP_FLAG_CACHE_OFFERED |
      UI_PIN_PP_FLAG_CACHE_VALID),
    /*readsSignedNumbers=*/false,
    /*sendsEarlyFinal=*/false,
    /*listenFailure=*/"Listen [ 0x%.8lX ( %d ) ].\n",
};
