/// How the eiD token gets a PIN from its holder: in the dialog of the PIN program, or on the reader's PIN pad.
#pragma once

#include "base/cardlib/cardlib.h"
#include "common/bytes/secure_bytes.h"
#include "pinui/ui_token.h"
#include "reader/pinpad.h"

class CP11CardToken;

namespace eid {

class CCardAccess;
class CLoginState;

/// What the holder is asked for.
struct pin_question
{
    uint64_t operation;           // a UI_PIN_PP_OP_ with a UI_PIN_PP_TYPE_
    const BKMD_PIN_INFO* current; // the PIN that the card checks, or null
    const BKMD_PIN_INFO* fresh;   // the PIN that gets a new value, or null
    bool usesPinPad;
    bool needsWindow = true; // else the PIN pad serves alone when there is no PIN program
};

/// Both are empty after an entry on the PIN pad, which has sent the card its command already.
struct pin_answer
{
    CSecureBytes current;
    CSecureBytes fresh;
};

/// Shows a dialog on the caller's thread. While it is open, threads of the dialog and of the PIN pad call back; the
/// caller, who holds the card, touches nothing meanwhile.
class CPinDialogs final : public CPinPadDataHandler, public CPinPadConfig, public CUIToken
{
public:
    CPinDialogs(CP11CardToken& token, CCardAccess& card, CLoginState& login)
        : m_token(token), m_card(card), m_login(login)
    {}

    /// Whether the token has a protected authentication path.
    bool HasPinPad() const;

    /// Throws CP11Exception unless the holder has confirmed values that the card accepts. A verification on the PIN pad
    /// leaves its session PIN in the login's authenticator.
    [[nodiscard]] pin_answer Ask(const pin_question& question);

    // --- what an open dialog asks

    bool VerifyPin(bool user, const uint8_t* pin, uint64_t length, uint64_t& triesLeft) override;
    bool IsPresent() override;

    // --- what the PIN pad asks

    unsigned long PinPadDataInit(unsigned long operation) override;
    unsigned long PinPadDataModify(unsigned long operation, void* structure, unsigned long size) override;
    void PinPadDataFinal(unsigned long operation, const void* data, unsigned long length) override;
    bool IsSpeEnabled(const char* readerName) override;

private:
    void keepSessionPin(unsigned long operation, const uint8_t* data, size_t length);
    CSecureBytes fetchSessionPin();

    CP11CardToken& m_token;
    CCardAccess& m_card;
    CLoginState& m_login;
};

} // namespace eid
