/// What the host asks of a PIN before it goes to the card.
#pragma once

#include <cstdint>

/// Stands in the place of the tries left when a value was not acceptable. No card tells of so many.
constexpr uint8_t kRefusedByPolicy = 255;

/// The values are PIN blocks; true means acceptable. This class accepts everything.
class CMDPinPolicy
{
public:
    virtual ~CMDPinPolicy() = default;

    virtual bool CheckVerifyPin(const uint8_t* pin, uint64_t length);
    virtual bool CheckChangePin(const uint8_t* current, uint64_t currentLength, const uint8_t* changed,
                                uint64_t changedLength);
    /// `unblocking` is null when the administrator's key stands for it.
    virtual bool CheckUnblockPin(const uint8_t* unblocking, uint64_t unblockingLength, const uint8_t* changed,
                                 uint64_t changedLength);
};

/// A new PIN consists of digits that are neither all the same nor one rising or falling run.
class CMDPinPolicy_Tev final : public CMDPinPolicy
{
public:
    bool CheckChangePin(const uint8_t* current, uint64_t currentLength, const uint8_t* changed,
                        uint64_t changedLength) override;
    bool CheckUnblockPin(const uint8_t* unblocking, uint64_t unblockingLength, const uint8_t* changed,
                         uint64_t changedLength) override;

    static bool CheckNewPin(const uint8_t* block, uint64_t length);
};
