#include "pkcs11/api/log_style.h"

#include "common/log/log.h"

const log_style kLogStyle = {
    /*argumentMask=*/UINT32_MAX,
    /*exportedResult=*/"%s( 0x%.8lX ) [ %s ]\n",
    /*misnamesMethods=*/false,
    /*indentsFailedWait=*/true,
    /*searchTemplateLevel=*/LOG_INFO,
    /*mechanismInfoLevel=*/LOG_DEBUG,
    /*signedDataLevel=*/LOG_DEBUG,
    /*indentsRefusedKeyParts=*/true,
};
