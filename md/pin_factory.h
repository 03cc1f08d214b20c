/// What the card wrapper asks of the token above it: PIN dialogs and settings.
#pragma once

#include <cstdint>

class CUIPinManager;

// Flags of a request for a PIN dialog.
constexpr unsigned long MD_PIN_FLAG_FIRST_CHANGE = 0x01;      // the PIN must be changed before its first use
constexpr unsigned long MD_PIN_FLAG_SIGNATURE = 0x02;         // the signature PIN, or the PIN that unblocks it
constexpr unsigned long MD_PIN_FLAG_RETURN_VALUE = 0x04;      // the PIN-pad entry gives back a session PIN
constexpr unsigned long MD_PIN_FLAG_PINPAD = 0x08;            // entry on the reader's PIN pad
constexpr unsigned long MD_PIN_FLAG_NOT_INITIALIZED = 0x20;   // the PIN still has the value it was delivered with
constexpr unsigned long MD_PIN_FLAG_ANY_UNBLOCK_STATE = 0x40; // the administrator's key stands for the unblocking PIN

/// Runs PIN dialogs. The caller brings an empty manager and afterwards finds in its parameters what the user entered,
/// and on which device. The result is 0 or a CK_RV. Only Authenticate uses `data` and `length`, for a session PIN; they
/// may be null. It gives no PIN that it has left verified on the card.
class CMDPinFactory
{
public:
    virtual ~CMDPinFactory() = default;

    virtual unsigned long UnblockAuthenticator(CUIPinManager* manager, unsigned long role, unsigned long flags,
                                               uint8_t* data, unsigned long* length) = 0;
    virtual unsigned long ChangeAuthenticator(CUIPinManager* manager, unsigned long role, unsigned long flags,
                                              uint8_t* data, unsigned long* length) = 0;
    virtual unsigned long Authenticate(CUIPinManager* manager, unsigned long role, unsigned long flags, uint8_t* data,
                                       unsigned long* length) = 0;
};

/// Whether to read the card's data again, whatever its cache file says.
constexpr unsigned long MD_CONFIG_BYPASS_CACHE_FILE = 1;

/// Answers the wrapper's questions about settings.
class CMDWrapperConfig
{
public:
    virtual ~CMDWrapperConfig() = default;

    virtual bool IsEnabledConfig(unsigned long question) = 0;
};
