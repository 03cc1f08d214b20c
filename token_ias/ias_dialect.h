/// The IAS token's values for the code that it shares with other tokens.
#pragma once

#include "crypto/keys/key_asymetric.h"
#include "pkcs11/api/log_frame.h"
#include "token/dialect.h"

inline constexpr token_dialect kIasDialect = [] {
    token_dialect dialect{};
    dialect.className = "CP11TokenIAS";
    dialect.keyPairEntryClass = dialect.className;
    dialect.numberMask = ~0UL;
    dialect.dashFailure = kDashFailure;
    dialect.secretKeyCaption = {"*** Key template ***", "********************"};
    dialect.privateKeyCaption = {"*** Private key template ***", "****************************"};
    dialect.changeCaption = {"*** Attribute template ***", "**************************"};
    dialect.missingClassCode = CKR_TEMPLATE_INCOMPLETE;
    dialect.missingTypeCode = CKR_TEMPLATE_INCONSISTENT;
    dialect.maxContainerName = 39;
    dialect.officerAttribute = kNoAttribute;
    dialect.eitherTemplateMakesTokenPair = false;
    dialect.cardKeyFlag = KEY_OP_PREPARE_ONLY;
    dialect.readsModulusFirst = true;
    dialect.toleratesUnlistedPss = true;
    return dialect;
}();
