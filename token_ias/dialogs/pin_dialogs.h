/// How the IAS token gets a PIN from its holder: in the dialog of the PIN program, or on the reader's PIN pad.
#pragma once

#include "common/bytes/secure_bytes.h"
#include "md/pin_factory.h"
#include "md/pins/pin_pad_context.h"
#include "pinui/ui_token.h"
#include "pkcs11/api/cryptoki.h"
#include "reader/pinpad.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>

class CCardAccess;
class CLoginState;
class CP11CardToken;
class CUIPinProvider;

/// Shows one dialog at a time, on the caller's thread. While it is open, threads of the dialog and of the PIN pad call
/// back; the caller, who holds the card, touches nothing meanwhile.
class CPinDialogs final : public CPinPadDataHandler, public CPinPadConfig, public CUIToken, public CMDPinFactory
{
public:
    /// Makes itself the PIN factory of `card`.
    CPinDialogs(CP11CardToken& token, CCardAccess& card, CLoginState& login);

    // --- dialogs; they never throw, and give CKR_FUNCTION_FAILED while another one is open

    unsigned long UnblockAuthenticator(CUIPinManager* manager, unsigned long role, unsigned long flags, uint8_t* data,
                                       unsigned long* length) override;
    unsigned long ChangeAuthenticator(CUIPinManager* manager, unsigned long role, unsigned long flags, uint8_t* data,
                                      unsigned long* length) override;
    /// For a signature: a typed PIN stays verified.
    unsigned long Authenticate(CUIPinManager* manager, unsigned long role, unsigned long flags, uint8_t* data,
                               unsigned long* length) override
    {
        return authenticate(manager, role, flags, data, length, EVerification::Stays);
    }
    /// For a login, which verifies the PIN itself. It has attached the verifier or the PIN pad.
    unsigned long AuthenticateForLogin(CUIPinManager& manager, unsigned long role, unsigned long flags)
    {
        return authenticate(&manager, role, flags, nullptr, nullptr, EVerification::Ends);
    }

    /// Whether dialogs may have windows; logs it when they may not.
    bool IsGuiEnabled() const;
    /// Whether the token has a protected authentication path.
    bool HasPinPad() const;

    /// Gives the manager the PIN pad, when the token has one. The result is MD_PIN_FLAG_PINPAD then, else 0.
    [[nodiscard]] unsigned long AttachPinPad(CUIPinManager& manager);
    /// Has the card check each entry of this role's PIN while the dialog is still open.
    void AttachVerifier(CUIPinManager& manager, unsigned long role);

    // --- the change of a PIN that still has its first value; the caller holds the card

    /// Only asks for the old and the new PIN; a PIN pad changes it at once. The result is that of the dialog.
    [[nodiscard]] CK_RV AskForFirstChange(CUIPinManager& manager, unsigned long role);
    /// Has the holder change the PIN, if it is due and not blocked. Gives the new PIN, which is empty after a change on
    /// the PIN pad, and nothing when no change was made.
    std::optional<CSecureBytes> changeRolePinDialog(unsigned long role);
    /// When the first session has opened: a program that APCUP lists has the holder change each PIN that is due.
    void runApcupPinChange();

    // --- what an open dialog asks

    bool VerifyPin(bool user, const uint8_t* pin, uint64_t length, uint64_t& triesLeft) override;
    bool VerifyPinRole(uint64_t role, const uint8_t* pin, uint64_t length, uint64_t& triesLeft) override;
    bool IsPresent() override;

    // --- what the PIN pad asks

    unsigned long PinPadDataInit(unsigned long operation) override;
    unsigned long PinPadDataModify(unsigned long operation, void* structure, unsigned long size) override;
    void PinPadDataFinal(unsigned long operation, const void* data, unsigned long length) override;
    bool IsSpeEnabled(const char* readerName) override;

    // --- the context of an entry on the PIN pad. Dialogs look after theirs; these serve applications that drive the
    // reader themselves, and whose context lives from one call to the next.

    /// Releases the context that is held and makes a new one. Throws CKR_HOST_MEMORY, and then holds none.
    void CreatePinPadContext(unsigned long role, unsigned long flags, std::optional<unsigned long> unblockRole = {});
    /// The session PIN of the entry; empty without one, or without a context. Only the first call for a context
    /// finishes the exchange with the card. The context stays held.
    [[nodiscard]] CSecureBytes GetPinPadResult();
    /// Does nothing when none is held; sends no card command. Also for the token's Finalize.
    void ReleasePinPadContext();

    // --- the PIN program

    /// Its path, "default" when the settings ask for none, and no text when they say nothing.
    static std::string getPinProviderModule(const CP11CardToken& token);

private:
    struct dialog_request;

    /// The plain provider, which shows no window, unless a program may be used and a genuine one is there.
    std::unique_ptr<CUIPinProvider> createPinProvider(bool silent, bool mayUseProgram) const;

    /// What becomes of a PIN that was typed and accepted.
    enum class EVerification
    {
        Stays,
        Ends,
    };
    unsigned long authenticate(CUIPinManager* manager, unsigned long role, unsigned long flags, uint8_t* data,
                               unsigned long* length, EVerification verification);

    // The course that all dialogs share. Its steps throw CP11Exception.
    CK_RV runDialog(const char* name, CUIPinManager* manager, unsigned long role, unsigned long flags,
                    const uint8_t* data, const unsigned long* length,
                    const std::function<void(dialog_request&)>& steps);
    void setLanguageAndTimeout(dialog_request& request) const;
    void usePinPad(dialog_request& request, std::optional<unsigned long> unblockRole = {});
    void chooseProvider(dialog_request& request) const;
    void setOperation(dialog_request& request, uint64_t operation);
    void show(dialog_request& request);

    /// For a signature, which needs the PIN verified on the card. A failure throws, and leaves it unverified.
    void showForSignature(dialog_request& request);

    bool verifyEntry(const char* name, unsigned long role, const uint8_t* pin, uint64_t length, uint64_t& triesLeft);
    void verifyForSignature(unsigned long role, const CSecureBytes& pin);
    CSecureBytes readSessionPin() const;

    CP11CardToken& m_token;
    CCardAccess& m_card;
    CLoginState& m_login;

    CUIPinManager* m_activePinManager = nullptr;
    uint64_t m_activeOperation = 0; // as it was sent: the PIN program can overwrite the manager's parameter
    /// What has come of the entries while the dialog of a signature is open.
    struct signature_entry
    {
        bool isSent;
        bool isVerified;
    };
    std::optional<signature_entry> m_signatureEntry;
    std::unique_ptr<PinPadOperationCtx> m_pinPadOperation;
    bool m_isPinPadFinished = false;
};
