/// The attributes in which the IAS token keeps its settings and switches. They never reach the card.
#pragma once

#include "token/token_settings.h"

enum EIasTokenAttribute : CK_ATTRIBUTE_TYPE
{
    CKA_IAS_TOKEN_EXCEPTIONS = kExceptionsAttribute,                // number: the CKF_EX_ flags
    CKA_IAS_TOKEN_CONFIGURATION_PATH = kConfigurationPathAttribute, // bytes: paths with NULs, then an empty one
    CKA_IAS_TOKEN_PIN_PROVIDER = kPinProviderAttribute,             // text: the setting P11PinProvider
    CKA_IAS_TOKEN_SESSION_PIN_EXT_CALL = 0x80008004,

    // Booleans: the role that the next C_InitPIN or C_SetPIN addresses.
    CKA_IAS_PIN_ROLE_3 = 0x80008011,
    CKA_IAS_PIN_ROLE_4 = 0x80008012,
    CKA_IAS_PIN_ROLE_5 = 0x80008013,
    CKA_IAS_PIN_ROLE_6 = 0x80008014,
    CKA_IAS_PIN_ROLE_7 = 0x80008015,

    CKA_IAS_PIN_CACHE_TYPE = 0x80008016,          // number: EPinCacheType
    CKA_IAS_PIN_CACHE_VALUE = 0x80008017,         // number: the limit, in seconds or uses
    CKA_IAS_PIN_CACHE_VALUE_CURRENT = 0x80008018, // number: when the PIN was cached, or the uses that are left
    CKA_IAS_PIN_APCUP = 0x80008019,               // number: not 0 when the setting APCUP lists the calling program
    CKA_IAS_PIN_APCUPL = 0x8000801A,              // number: the same for APCUPL
    CKA_IAS_KOV_VERSION = 0x8000801B,             // number: the setting KOVV
};

/// The bits of the setting ExceptionP11.
enum EExceptionFlag : CK_ULONG
{
    CKF_EX_INIT_WITH_SESSIONS = 0x00000001, // C_InitToken is allowed while sessions are open
    CKF_EX_SO_EMULATION = 0x00000002,       // an SO login is emulated; also set and cleared at run time
    CKF_EX_EXCLUSIVE_MODE = 0x02000000,     // edition KS keeps other programs off the card while a session is open
    CKF_EX_PINPAD_NO_RETRY = 0x04000000,    // a dialog does not repeat a failed entry on the PIN pad
    CKF_EX_NO_KOV = 0x08000000,             // keys are generated without a record of their origin
    CKF_EX_NO_CARD_CACHE = 0x10000000,      // the card's lists are read again, whatever its counters say
    CKF_EX_NO_SM_PIN_VERIFY = 0x20000000,   // a held PIN is verified without secure messaging
    CKF_EX_NO_PPAD_SUPPORT = 0x40000000,    // the reader is never used as a PIN pad
    CKF_EX_NO_GUI = 0x80000000,             // no dialog windows
};

/// What limits the cache of the signature PIN.
enum EPinCacheType : CK_ULONG
{
    PIN_CACHE_NONE = 0,
    PIN_CACHE_BY_TIME = 1,
    PIN_CACHE_BY_USES = 2,
};

/// As the limit of that cache, and as what is left of it.
constexpr CK_ULONG kPinCacheUnlimited = ~CK_ULONG{0};
