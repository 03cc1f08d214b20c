#include "pkcs11/api/log_style.h"

#include "common/log/log.h"

const log_style kLogStyle = {
    /*argumentMask=*/UINT64_MAX,
    /*exportedResult=*/"%s( 0x%.8lx ) [ %s ]\n",
    /*misnamesMethods=*/true,
    /*indentsFailedWait=*/false,
    /*searchTemplateLevel=*/LOG_DEBUG,
    /*mechanismInfoLevel=*/LOG_INFO,
    /*signedDataLevel=*/LOG_DATA,
    /*indentsRefusedKeyParts=*/false,
};
