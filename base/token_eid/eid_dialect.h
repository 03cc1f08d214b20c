/// The eiD token's values for the code that it shares with other tokens.
#pragma once

#include "crypto/keys/key_asymetric.h"
#include "token/method_frame.h"

/// The failure line of most of the token's inner operations, for CLogFrame::FailsWith.
inline constexpr char kEidDashFailure[] = "%s( 0x%.8lX - %s )\n";

inline constexpr token_dialect kEidDialect = [] {
    token_dialect dialect{};
    dialect.className = "CP11Token_eiD";
    dialect.keyPairEntryClass = "CP11Token";
    dialect.numberMask = UINT32_MAX;
    dialect.dashFailure = kEidDashFailure;
    dialect.secretKeyCaption = {"*** Object template ***", "***********************"};
    dialect.privateKeyCaption = {"*** Private key template **", "***************************"};
    dialect.changeCaption = dialect.secretKeyCaption;
    dialect.missingClassCode = CKR_TEMPLATE_INCONSISTENT;
    dialect.missingTypeCode = CKR_TEMPLATE_INCOMPLETE;
    dialect.maxContainerName = SIZE_MAX;
    dialect.officerAttribute = CKA_LOCAL;
    dialect.eitherTemplateMakesTokenPair = true;
    dialect.cardKeyFlag = KEY_OP_PADDING_ONLY;
    dialect.readsModulusFirst = false;
    dialect.toleratesUnlistedPss = false;
    return dialect;
}();

/// Whether all objects are shown or the public ones, as the log names it.
constexpr const char* NameRefresh(bool all) { return all ? "ALL" : "PUBLIC"; }
