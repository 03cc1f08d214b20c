// The small functions of the IAS token: those that it passes to a part, those that need none, and its refusals.

#include "token/operations/random_bytes.h"
#include "token/require.h"
#include "token_ias/card/applet_version.h"
#include "token_ias/ias_dialect.h"
#include "token_ias/token_ias.h"

namespace {

// Replaces the configured maximum for RSA key pairs when the applet's version is a limited one.
constexpr CK_ULONG kLimitedAppletRsaBits = 2048;

} // namespace

void CP11TokenIAS::Login(CK_SESSION_HANDLE hSession, CK_USER_TYPE userType, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen)
{
    m_login.Login(hSession, userType, pPin, ulPinLen);
}

void CP11TokenIAS::Logout(CK_SESSION_HANDLE hSession) { m_login.Logout(hSession); }

void CP11TokenIAS::InitToken(CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen, CK_UTF8CHAR_PTR pLabel)
{
    m_administration.InitToken(pPin, ulPinLen, pLabel);
}

void CP11TokenIAS::InitPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen)
{
    m_administration.InitPIN(hSession, pPin, ulPinLen);
}

void CP11TokenIAS::SetPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pOldPin, CK_ULONG ulOldLen,
                          CK_UTF8CHAR_PTR pNewPin, CK_ULONG ulNewLen)
{
    m_administration.SetPIN(hSession, pOldPin, ulOldLen, pNewPin, ulNewLen);
}

void CP11TokenIAS::getVendorAttribute(CP11Session&, CP11Object* object, CK_ATTRIBUTE& attribute)
{
    m_vendorAttributes.getVendorAttribute(object, attribute);
}

bool CP11TokenIAS::applyTokenSetting(CP11Session& session, CK_ATTRIBUTE& attribute)
{
    // False tells the caller that the attribute is no token setting and that nothing has been
    // changed.
    if (!CVendorAttributes::IsTokenSetting(attribute.type))
        return false;
    m_vendorAttributes.setVendorAttribute(session, attribute);
    return true;
}

void CP11TokenIAS::GetMechanismInfo(CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* pInfo)
{
    CMethodFrame(kIasDialect, __func__, type, pInfo).Run([&] {
        if (IsLogging())
            LogPrint(LOG_INFO, "Mechanism : %s\n", GetCkmName(type));
        // The base class answers first, because the key sizes for the two pair generations are
        // then overwritten with the token's own.
        CP11CardToken::GetMechanismInfo(type, pInfo);
        if (type == CKM_RSA_PKCS_KEY_PAIR_GEN) {
            // A version that cannot be read counts as not limited. If TOKEN_A_MAX_RSA_KEY_SIZE is
            // 4096, a limited applet reports 2048, and any other, or one of unknown version, 4096.
            const std::optional<applet_version> version = ReadAppletVersion(m_card);
            pInfo->ulMinKeySize = GetULong(TOKEN_A_MIN_RSA_KEY_SIZE);
            pInfo->ulMaxKeySize =
                version && version->IsLimited() ? kLimitedAppletRsaBits : GetULong(TOKEN_A_MAX_RSA_KEY_SIZE);
        } else if (type == CKM_EC_KEY_PAIR_GEN) {
            pInfo->ulMinKeySize = GetULong(TOKEN_A_MIN_ECC_KEY_SIZE);
            pInfo->ulMaxKeySize = GetULong(TOKEN_A_MAX_ECC_KEY_SIZE);
        }
    });
}

void CP11TokenIAS::GenerateRandom(CK_SESSION_HANDLE hSession, CK_BYTE_PTR RandomData, CK_ULONG ulRandomLen)
{
    CMethodFrame(kIasDialect, __func__, hSession, RandomData, ulRandomLen).Run([&] {
        // This stands before the checks, so that even a call with bad arguments ends the signature
        // PIN.
        endSigPin();
        Require(RandomData != nullptr, CKR_ARGUMENTS_BAD);
        // The session itself is not used; the call is there to reject a handle that belongs to
        // none. A null buffer is reported before a bad handle.
        GetSession(hSession);
        FillWithRandom(RandomData, ulRandomLen);
    });
}

void CP11TokenIAS::refuseCall(const refused_call& call)
{
    // The failure may be logged under another name than the call, hence two names.
    const CMethodName method(kIasDialect.className, call.function);
    const CMethodName failure(kIasDialect.className, call.failsAs);
    CLogFrame(method.Get(), "%s", call.arguments).FailsAs(failure.Get()).Run([&] {
        endSigPin();
        // Thrown inside the frame, so that the refusal is logged like any other failure.
        throw CP11Exception(CKR_FUNCTION_NOT_SUPPORTED);
    });
}

void CP11TokenIAS::GetFunctionStatus(CK_SESSION_HANDLE hSession) { refuseAsNotParallel(__func__, hSession); }

void CP11TokenIAS::CancelFunction(CK_SESSION_HANDLE hSession) { refuseAsNotParallel(__func__, hSession); }

// `function` is the caller's __func__, so the log names the PKCS#11 function and not this helper.
// The handle is only logged, not checked: a bad one gets the same CKR_FUNCTION_NOT_PARALLEL.
void CP11TokenIAS::refuseAsNotParallel(const char* function, CK_SESSION_HANDLE hSession)
{
    CMethodFrame(kIasDialect, function, hSession).Run([&] {
        endSigPin();
        throw CP11Exception(CKR_FUNCTION_NOT_PARALLEL);
    });
}
