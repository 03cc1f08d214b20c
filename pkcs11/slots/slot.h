/// One card reader as PKCS#11 shows it.
#pragma once

#include "pkcs11/objects/p11_base.h"

class CChannel;

enum ESlotAttribute : CK_ATTRIBUTE_TYPE
{
    SLOT_A_ID = 0x10000001,
    SLOT_A_NAME = 0x10000002,
    SLOT_A_MANUFACTURER = 0x10000003,
    SLOT_A_HW_VERSION_MAJOR = 0x10000004,
    SLOT_A_HW_VERSION_MINOR = 0x10000005,
    SLOT_A_FW_VERSION_MAJOR = 0x10000006,
    SLOT_A_FW_VERSION_MINOR = 0x10000007,
    SLOT_A_PLUGGEN_IN = 0x10000008,    // the reader is connected
    SLOT_A_CARD_INSERTED = 0x10000009, // it holds a card that a token class knows
    SLOT_A_CHANGED = 0x1000000C,       // C_WaitForSlotEvent has not told it yet
};

/// The highest numbers that applications may still hold from cards that have left.
struct spent_handles
{
    CK_ULONG sessionNumber = 0;
    CK_OBJECT_HANDLE objectHandle = 0;
};

/// Lives from the first report of its reader's name to the last finalisation; the manager writes its attributes.
class CP11Slot : public CP11Base
{
public:
    /// The channel outlives the slot.
    explicit CP11Slot(CChannel* channel);
    ~CP11Slot() override;

    CChannel* GetChannel() const { return m_channel; }
    void GetInfo(CK_SLOT_INFO* pInfo) const;

    /// The slot's tokens count from here, so that an old handle never names a session or an object of the next card.
    spent_handles GetSpentHandles() const { return m_spentHandles; }
    void SetSpentHandles(spent_handles handles) { m_spentHandles = handles; }

private:
    CChannel* m_channel;
    spent_handles m_spentHandles;
};
