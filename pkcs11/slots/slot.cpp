#include "pkcs11/slots/slot.h"

#include "pkcs11/api/log_frame.h"
#include "pkcs11/api/padded_text.h"
#include "pkcs11/generation.h"
#include "reader/channel.h"

#include <string>

CP11Slot::CP11Slot(CChannel* channel) : m_channel(channel)
{
    CLogFrame("CP11Slot::CP11Slot", "%p", static_cast<void*>(channel)).Run([&] {
        if (channel != nullptr) {
            LogPrint(LOG_INFO, "Slot channel ID  ( 0x%.8lx)\n", channel->GetId());
            LogPrint(LOG_INFO, "Slot channel name( %s )\n", channel->GetName());
        }
        AddULong(SLOT_A_ID, ~0UL, "SLOT_A_ID");
        AddString(SLOT_A_NAME, nullptr, "SLOT_A_NAME");
        AddString(SLOT_A_MANUFACTURER, nullptr, "SLOT_A_MANUFACTURER");
        AddBool(SLOT_A_HW_VERSION_MAJOR, 0, "SLOT_A_HW_VERSION_MAJOR");
        AddBool(SLOT_A_HW_VERSION_MINOR, 0, "SLOT_A_HW_VERSION_MINOR");
        AddBool(SLOT_A_FW_VERSION_MAJOR, 0, "SLOT_A_FW_VERSION_MAJOR");
        AddBool(SLOT_A_FW_VERSION_MINOR, 0, "SLOT_A_FW_VERSION_MINOR");
        AddBool(SLOT_A_PLUGGEN_IN, CK_FALSE, "SLOT_A_PLUGGEN_IN");
        AddBool(SLOT_A_CARD_INSERTED, CK_FALSE, "SLOT_A_CARD_INSERTED");
        AddBool(SLOT_A_CHANGED, CK_FALSE, "SLOT_A_CHANGED");
    });
}

CP11Slot::~CP11Slot()
{
    LogEnter("CP11Slot::~CP11Slot()\n");
    LogLeave("CP11Slot::~CP11Slot( )\n");
}

void CP11Slot::GetInfo(CK_SLOT_INFO* pInfo) const
{
    CLogFrame("CP11Slot::GetInfo", "%p", static_cast<void*>(pInfo)).ReturnsAs("CP11Token::GetInfo").Run([&] {
        if (pInfo == nullptr)
            throw CP11Exception(CKR_ARGUMENTS_BAD);

        const char* name = GetString(SLOT_A_NAME);
        SetPaddedText(pInfo->slotDescription, name);

        // Readers' names begin with their maker.
        const char* manufacturer = GetString(SLOT_A_MANUFACTURER);
        std::string firstWord;
        if (manufacturer == nullptr && name != nullptr && m_channel != nullptr &&
            strcmp(m_channel->GetName(), "PCSC") == 0) {
            firstWord.assign(name, strcspn(name, " "));
            if (firstWord.size() <= kPkcs11Generation.longestMakerWord)
                manufacturer = firstWord.c_str();
        }
        SetPaddedText(pInfo->manufacturerID, manufacturer);

        pInfo->flags = CKF_REMOVABLE_DEVICE | CKF_HW_SLOT | (GetBool(SLOT_A_CARD_INSERTED) ? CKF_TOKEN_PRESENT : 0);
        pInfo->hardwareVersion = {GetBool(SLOT_A_HW_VERSION_MAJOR), GetBool(SLOT_A_HW_VERSION_MINOR)};
        pInfo->firmwareVersion = {GetBool(SLOT_A_FW_VERSION_MAJOR), GetBool(SLOT_A_FW_VERSION_MINOR)};
    });
}
