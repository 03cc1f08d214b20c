/// One inserted IAS card in the vocabulary of a minidriver: PIN roles, files, key containers, signing.
#pragma once

#include "ias/card/ias_card.h"
#include "md/card_notify.h"
#include "md/key_origin_session.h"
#include "md/pin_factory.h"
#include "md/pins/pin_pad_context.h"
#include "md/pins/pin_quality.h"
#include "md/pins/pin_roles.h"
#include "reader/pinpad.h"

#include <functional>
#include <memory>

struct MD_KOV_DATA;

struct CMDCardFinalizer
{
    void operator()(c_ias_card* card) const;
};

/// A card object with its provider of secure messaging. CMDWrapper::Finalize releases both.
using CMDCardPtr = std::unique_ptr<c_ias_card, CMDCardFinalizer>;

/// Built on the stack around the token's card object, for one operation; what must last longer lives in the card
/// object. Unless its comment says otherwise, an operation holds a transaction of its own (they nest), never throws
/// c_ias_exception, and returns true exactly when GetLastError is 0. One thread at a time.
class CMDWrapper final : public CPinPadDataHandler
{
public:
    // All arguments are borrowed and may be null. Without a card every operation fails with kScardInvalidParameter;
    // without a factory no PIN dialog is possible; without a configuration every question is answered "no".
    explicit CMDWrapper(c_ias_card* card);
    CMDWrapper(CMDPinFactory* pinFactory, c_ias_card* card);
    CMDWrapper(CMDWrapperConfig* config, c_ias_card* card);

    CMDWrapper(const CMDWrapper&) = delete;
    CMDWrapper& operator=(const CMDWrapper&) = delete;

    /// An e_ias_error, or the CK_RV of a PIN dialog; 0 after success.
    unsigned long GetLastError() const { return m_lastError; }

    // ---- The card object ----

    /// Selects the applet and checks that the card is genuine; with `full` also reads how it was personalised. Null on
    /// failure, whose reason is only logged.
    [[nodiscard]] static CMDCardPtr Initialize(CChannel* channel, CCardConnection* connection, bool full);
    /// What a CMDCardPtr does with its card. Null is allowed.
    static void Finalize(c_ias_card* card);
    /// Selects the applet when another program has selected its own.
    static bool EnsureAppletSelected(c_ias_card* card);

    /// Reads the lists of keys and files again. Leaves the last error alone.
    void ReloadCardInfo();
    /// Ends the session on the card too, by a command in plain: with `reselect` by selecting the applet. Leaves the
    /// last error alone.
    void DeactivateSecureMessaging(bool reselect);
    /// Writes the static keys into a card that has refused them, with the help of its second key set.
    bool CorrectMutualAuth();
    /// Null for none. Returns the previous policy.
    std::unique_ptr<CMDPinPolicy> SetPinPolicy(std::unique_ptr<CMDPinPolicy> policy);

    // ---- PIN roles: what the card tells about them ----

    /// A PIN that still has the value it was delivered with is not initialised.
    bool IsRolePinInitialized(unsigned long role, bool* initialized);
    bool IsRoleUnblockable(unsigned long role, bool* unblockable);
    /// The card's reference of the PIN that unblocks this one; 0 when it names none.
    bool GetRolePinUnblock(unsigned long role, int* method);
    /// `changed` is 0 for a PIN that must be changed before its first use. Outputs may be null.
    bool GetRolePinInfo(unsigned long role, uint8_t* maxTries, uint8_t* triesLeft, uint8_t* usageCounter,
                        uint8_t* unblockingCounter, uint8_t* changed);
    // These two ask the card only once in the life of the card object. 0xFF stands for a rule that is not set.
    bool GetRolePinInfoSize(unsigned long role, uint8_t* minLength, uint8_t* maxLength);
    bool GetRolePinPolicyInfo(unsigned long role, uint8_t* maxAdjacentChars, uint8_t* complexity1,
                              uint8_t* complexity2);
    /// The answer, not success: false also when the card can't be asked.
    bool AuthenticatedStatus(unsigned long role);
    /// Whether any role is authenticated.
    bool AuthenticatedStatus();

    // ---- PIN roles: verifying and changing ----
    // `triesLeft` may be null, and is written only after a refusal: 255 when the wrapper's own policy refused.

    /// A PIN that was never changed is changed first, in a dialog. `triesLeft` is the count before this attempt.
    bool AuthenticateRolePin(unsigned long role, const uint8_t* pin, uint64_t length, uint8_t* triesLeft,
                             bool secureMessaging);
    /// With `mayEndSecureMessaging` the session ends with the last authenticated role.
    bool DeauthenticateRolePin(unsigned long role, bool mayEndSecureMessaging);
    /// Leaves the role authenticated.
    bool ChangeRolePin(unsigned long role, const uint8_t* currentPin, uint64_t currentLength, const uint8_t* newPin,
                       uint64_t newLength, uint8_t* triesLeft);
    bool UnblockRolePin(unsigned long role, const uint8_t* unblockingPin, uint64_t unblockingLength,
                        const uint8_t* newPin, uint64_t newLength, uint8_t* triesLeft);

    // ---- Session PINs, which stand for a PIN that was typed on the reader ----

    // These two return the answer and leave the last error alone.
    /// Whether the reader is a PIN pad and the card gives session PINs; the card object remembers for which role.
    bool DetectSessionPin();
    bool IsSessionPinRole(unsigned long role);

    bool AuthenticateRoleSessionPin(unsigned long role, const uint8_t* sessionPin, uint64_t length);
    /// Succeeds whatever the card answers.
    bool InvalidateRoleSessionPin(unsigned long role);

    // ---- The administrator's triple-DES key: 24 bytes; challenge and response have 8 ----

    /// False with kScardCardNotAuthenticated is the card's answer "no".
    bool MS3DesStatus();
    bool MS3DesChallengeGet(uint8_t* challenge, uint64_t length);
    /// The response is the last challenge, enciphered with the key.
    bool MS3DesResponseAuthenticate(const uint8_t* response, uint64_t length);
    bool MS3DesKeyAuthenticate(const uint8_t* key, uint64_t length);
    /// An administrator who is not authenticated yet is authenticated with this key first.
    bool MS3DesKeyChange(const uint8_t* key, uint64_t length);
    bool MS3DesDeauthenticate();
    /// Sets a new PIN without its unblocking PIN, for an authenticated administrator.
    bool MS3DesUnblockRolePin(unsigned long role, const uint8_t* newPin, uint64_t newLength);

    // ---- PIN pads ----

    // `flags` are MD_PIN_FLAG_*. The context is also handed out when the card could not tell the PIN's rules.
    bool PinPadOperationCtxInit(std::unique_ptr<PinPadOperationCtx>* context, unsigned long role, unsigned long flags);
    bool PinPadOperationCtxInit2(std::unique_ptr<PinPadOperationCtx>* context, unsigned long role,
                                 unsigned long unblockRole, unsigned long flags);
    /// Lends the context to this wrapper, for the operations below.
    bool PinPadOperationCtxSet(PinPadOperationCtx* context);
    bool PinPadOperationCtxRelease(std::unique_ptr<PinPadOperationCtx> context);
    /// Copies the session PIN and returns its length; 0 when there is none, or no room for it.
    uint64_t PinPadOperationCtxGetData(uint8_t* buffer, uint64_t size) const;

    unsigned long PinPadDataInit(unsigned long operation) override;
    unsigned long PinPadDataModify(unsigned long operation, void* structure, unsigned long size) override;
    void PinPadDataFinal(unsigned long operation, const void* data, unsigned long length) override;

    // ---- Key-origin verification (KOV) ----

    /// Authenticates with the terminal's certificate, and records every command from then on. `session` is null after a
    /// failure. Version 1 leaves the CPLC data out of the record; any other means 2.
    bool KOV_Initialize(std::unique_ptr<CMDKovSession>* session, unsigned long version);
    /// Reads the card's key-origin file into the record, and stops recording. Either argument may be null.
    bool KOV_Finalize(CMDKovSession* session, MD_KOV_DATA* record);
    /// Stops recording. Leaves the last error alone.
    void KOV_Release(std::unique_ptr<CMDKovSession> session);
    void SetKovEnabled(bool enabled);
    bool IsKovEnabled() const;

    // ---- Files ----

    // ---- Card information ----

    // ---- Key containers ----

    // ---- Signing, decryption, random numbers ----

private:
    // ---- The frame of an operation ----
    // An operation writes its entry line with LogEnter and returns what one of the Run functions returns. The steps,
    // and the helpers below, report failure by throwing c_ias_exception.

    using CSteps = std::function<void()>;

    /// Runs the steps on the card, keeps their error and writes the error line and the exit line.
    bool Run(const char* name, const CSteps& steps);
    /// The same for arguments that are refused before anything is sent to the card.
    bool Run(const char* name, const CSteps& checkArguments, const CSteps& steps);
    /// The same for steps that need no card.
    bool RunWithoutCard(const char* name, const CSteps& steps);

    // The parts of the frame, for operations with an exit line of their own.
    /// Keeps the error of the steps and writes the error line; true without an error.
    bool Attempt(const char* name, const CSteps& steps);
    /// Runs CheckCard and the steps in a transaction; kScardCommError when none can be had.
    void OnCard(const CSteps& steps);
    /// Writes the usual exit line and returns `result`.
    static bool Leave(const char* name, bool result);

    /// There is a card, and its applet is the selected one. Costs one command in each epoch of the connection: call it
    /// again after a PIN dialog, whose PIN pad begins a new one.
    void CheckCard();
    c_ias_applet& Applet() const { return *m_card->get_applet(); }
    bool BypassesCacheFile() const;

    // ---- Steps that several subjects share ----

    /// Makes sure that secure messaging runs, and repairs the card's static keys if that is what it takes.
    /// kScardUnexpected without a provider. A failure is also told to `notify` (OnSignDataEnd), which may be null.
    void PrepareSecureChannel(CMDNotify* notify);
    static bool SelectApplet(c_ias_applet& applet);

    void ReadPinObject(uint8_t reference, c_ias_applet_pin& pin);
    /// Whether the PIN still has to be changed before its first use.
    static bool NeedsFirstChange(uint8_t reference, const c_ias_applet_pin& pin);
    /// Has the user change such a PIN. Returns the new one; nothing when it was changed on the reader's PIN pad.
    /// `flags` are added to the request: MD_PIN_FLAG_PINPAD or 0.
    CSecureBytes RunFirstChange(unsigned long role, unsigned long flags);

    // ---- Steps of the core and the PIN operations ----

    void CreatePinPolicy();

    // ---- Steps of the file operations ----

    // ---- Steps of the container and key operations ----

    c_ias_card* const m_card;
    CMDPinFactory* m_pinFactory = nullptr;
    CMDWrapperConfig* m_config = nullptr;
    PinPadOperationCtx* m_pinPadContext = nullptr;
    std::unique_ptr<CMDPinPolicy> m_pinPolicy;
    unsigned long m_lastError = 0;
};

/// For an operation of the wrapper that another one can't go on without.
inline void require(bool done, const CMDWrapper& wrapper) { require(done, wrapper.GetLastError()); }
