#include "pinui/ui_token.h"

#include "common/log/log.h"

bool CUIToken::VerifyPin(bool user, const uint8_t* pin, uint64_t length, uint64_t&)
{
    LogEnter("CUIToken::VerifyPin(%s,%p,0x%.8lx)\n", TrueFalse(user), pin, length);
    LogLeave("CUIToken::VerifyPin( false )\n");
    return false;
}

bool CUIToken::VerifyPinRole(uint64_t role, const uint8_t* pin, uint64_t length, uint64_t&)
{
    LogEnter("CUIToken::VerifyPinRole(0x%.8lx,%p,0x%.8lx)\n", role, pin, length);
    LogLeave("CUIToken::VerifyPinRole( false )\n");
    return false;
}

bool CUIToken::IsPresent()
{
    LogEnter("CUIToken::IsPresent()\n");
    LogLeave("CUIToken::IsPresent( false )\n");
    return false;
}
