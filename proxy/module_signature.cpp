#include "proxy/module_signature.h"

#include "common/bytes/blob.h"
#include "common/bytes/path_text.h"
#include "common/log/log.h"
#include "deployment_keys.h"
#include "pkcs11/api/const_tables.h"

#include <cstring>
#include <string>

namespace {

constexpr uint32_t kSignatureSize = 256;

CK_RV CheckCandidate(const char* path, const std::string& signaturePath)
{
    LogPrint(LOG_INFO, "Module signature file : %s\n", signaturePath.c_str());
    CBlob signature;
    if (!signature.LoadFromFile(signaturePath.c_str())) {
        LogPrint(LOG_ERROR, "Signature data read operation failed!\n");
        return CKR_DATA_INVALID;
    }
    if (signature.GetLength() != kSignatureSize) {
        LogPrint(LOG_ERROR, "Signature data invalid!\n");
        return CKR_DATA_INVALID;
    }
    CBlob module;
    if (!module.LoadFromFile(path)) {
        LogPrint(LOG_ERROR, "Module data read operafion failed!\n");
        return CKR_DATA_INVALID;
    }
    return VerifyFileSignature(deployment::kModuleKey, sizeof deployment::kModuleKey, GetFileName(path), module,
                               signature)
               ? CKR_OK
               : CKR_SIGNATURE_INVALID;
}

CK_RV CheckCandidates(const char* path, const char* signatureFolder)
{
    // The loader puts other texts in the place of $LIB and the like, and would open another file than this one.
    if (path == nullptr || strchr(path, '$') != nullptr)
        return CKR_DATA_INVALID;
    const std::string inFolder = std::string(signatureFolder) + GetFileName(path) + ".sig";
    const std::string beside(path);
    CK_RV result = CKR_DATA_INVALID;
    for (const std::string& candidate : {inFolder, beside + ".sig", inFolder, beside + ".psig"}) {
        const CK_RV rv = CheckCandidate(path, candidate);
        if (rv == CKR_OK)
            return rv;
        if (rv == CKR_SIGNATURE_INVALID)
            result = rv;
    }
    return result;
}

} // namespace

CK_RV VerifyModuleSignature(const char* path, const char* signatureFolder)
{
    LogEnter("VerifyModuleSignature(%p)\n", static_cast<const void*>(path));
    const CK_RV rv = CheckCandidates(path, signatureFolder);
    LogLeave("VerifyModuleSignature( 0x%.8lx ) [ %s ]\n", rv, GetCkrName(rv));
    return rv;
}
