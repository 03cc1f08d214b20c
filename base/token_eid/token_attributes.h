/// The attributes in which the eiD token keeps its settings and switches. They never reach the card.
#pragma once

#include "token/token_settings.h"

namespace eid {

enum ETokenSetting : CK_ATTRIBUTE_TYPE
{
    CKA_EID_TOKEN_EXCEPTIONS = kExceptionsAttribute,                // number: the CKF_EX_ flags
    CKA_EID_TOKEN_CONFIGURATION_PATH = kConfigurationPathAttribute, // bytes: paths with NULs, then an empty one
    CKA_EID_TOKEN_PIN_PROVIDER = kPinProviderAttribute,             // text: the setting P11PinProvider
    CKA_EID_TOKEN_SESSION_PIN_EXT_CALL = 0x80008004, // number: 1 when a PIN pad's session PIN has to be fetched
    CKA_EID_TOKEN_NO_AUTH_RECYCLING = 0x80008005,    // number: 1 when the card can be emptied without a login

    CKA_EID_TOKEN_LANGUAGE = CKA_CUSTOM_TOKEN_LANGUAGE,                  // text: of the PIN dialogs
    CKA_EID_TOKEN_DLGTIMEOUT = CKA_ICUSTOM_TOKEN_DLGTIMEOUT,             // number: their time-out in milliseconds
    CKA_EID_TOKEN_SIGPINPOLICY = 0x8000100A,                             // number: as C_Login was told
    CKA_EID_EMULATE_AUTH_SESSION_USER = CKA_CUSTOM_EMULATE_SESSION_USER, // boolean: a login is emulated
};

/// The bits of the setting ExceptionP11.
enum EExceptionFlag : CK_ULONG
{
    CKF_EX_INIT_WITH_SESSIONS = 0x00000001, // C_InitToken is allowed while sessions are open
    CKF_EX_SO_EMULATION = 0x00000002,       // an SO login is emulated; also set and cleared at run time
    CKF_EX_PINPAD_NO_RETRY = 0x04000000,    // a dialog does not repeat a failed entry on the PIN pad
    CKF_EX_NO_CARD_CACHE = 0x10000000,      // the objects are read again, whatever the card's change counters say
    CKF_EX_NO_PPAD_SUPPORT = 0x40000000,    // the reader is never used as a PIN pad
    CKF_EX_NO_GUI = 0x80000000,             // no dialog windows
};

} // namespace eid
