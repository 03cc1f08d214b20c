#include "pkcs11/slots/token.h"

#include "pkcs11/api/log_frame.h"
#include "pkcs11/api/padded_text.h"
#include "pkcs11/slots/session.h"
#include "pkcs11/slots/slot.h"
#include "reader/channel.h"

CP11Token::CP11Token(CP11Slot* slot) : m_slot(slot)
{
    CLogFrame("CP11Token::CP11Token", "%p", static_cast<void*>(slot)).Run([&] {
        if (slot != nullptr) {
            LogPrint(LOG_INFO, "Token's slot ID  ( 0x%.8lx)\n", slot->GetULong(SLOT_A_ID));
            LogPrint(LOG_INFO, "Token's slot name( %s )\n", slot->GetString(SLOT_A_NAME));
        }
        restartHandles();
        AddString(TOKEN_A_LABEL, nullptr, "TOKEN_A_LABEL");
        AddString(TOKEN_A_MANUFACTURER, nullptr, "TOKEN_A_MANUFACTURER");
        AddString(TOKEN_A_MODEL, nullptr, "TOKEN_A_MODEL");
        AddString(TOKEN_A_SERIAL_NUMBER, nullptr, "TOKEN_A_SERIAL_NUMBER");
        AddULong(TOKEN_A_MAX_SESSIONS, CK_UNAVAILABLE_INFORMATION, "TOKEN_A_MAX_SESSIONS");
        AddULong(TOKEN_A_OPEN_SESSIONS, 0, "TOKEN_A_OPEN_SESSIONS");
        AddULong(TOKEN_A_MAX_RW_SESSIONS, CK_UNAVAILABLE_INFORMATION, "TOKEN_A_MAX_RW_SESSIONS");
        AddULong(TOKEN_A_OPEN_RW_SESSIONS, 0, "TOKEN_A_OPEN_RW_SESSIONS");
        AddULong(TOKEN_A_MAX_PIN_LEN, CK_UNAVAILABLE_INFORMATION, "TOKEN_A_MAX_PIN_LEN");
        AddULong(TOKEN_A_MIN_PIN_LEN, 0, "TOKEN_A_MIN_PIN_LEN");
        AddULong(TOKEN_A_MAX_PUBLIC_MEM, 0, "TOKEN_A_MAX_PUBLIC_MEM");
        AddULong(TOKEN_A_FREE_PUBLIC_MEM, 0, "TOKEN_A_FREE_PUBLIC_MEM");
        AddULong(TOKEN_A_MAX_PRIVATE_MEM, 0, "TOKEN_A_MAX_PRIVATE_MEM");
        AddULong(TOKEN_A_FREE_PRIVATE_MEM, 0, "TOKEN_A_FREE_PRIVATE_MEM");
        AddBool(TOKEN_A_HW_VERSION_MAJOR, 0, "TOKEN_A_HW_VERSION_MAJOR");
        AddBool(TOKEN_A_HW_VERSION_MINOR, 0, "TOKEN_A_HW_VERSION_MINOR");
        AddBool(TOKEN_A_FW_VERSION_MAJOR, 0, "TOKEN_A_FW_VERSION_MAJOR");
        AddBool(TOKEN_A_FW_VERSION_MINOR, 0, "TOKEN_A_FW_VERSION_MINOR");
        AddULong(TOKEN_A_PKCS11_FLAGS, 0, "TOKEN_A_PKCS11_FLAGS");
        AddULong(TOKEN_A_MIN_RSA_KEY_SIZE, 0, "TOKEN_A_MIN_RSA_KEY_SIZE");
        AddULong(TOKEN_A_MAX_RSA_KEY_SIZE, 0, "TOKEN_A_MAX_RSA_KEY_SIZE");
        AddULong(TOKEN_A_MIN_ECC_KEY_SIZE, 0, "TOKEN_A_MIN_ECC_KEY_SIZE");
        AddULong(TOKEN_A_MAX_ECC_KEY_SIZE, 0, "TOKEN_A_MAX_ECC_KEY_SIZE");
        AddString(TOKEN_A_MODULE_NAME, nullptr, "TOKEN_A_MODULE_NAME");
    });
}

CP11Token::~CP11Token()
{
    try {
        CLogFrame("CP11Token::~CP11Token").Run([&] {
            CP11Token::Finalize();
            releaseMechanisms();
        });
    } catch (const CP11Exception&) {
        // logged; a destructor goes through
    }
}

bool CP11Token::IsKnown()
{
    LogEnter("CP11Token::IsKnown()()\n");
    LogLeave("CP11Token::IsKnown( %s )\n", "NO");
    return false;
}

void CP11Token::Initialize()
{
    CLogFrame("CP11Token::Initialize").Run([] {});
}

void CP11Token::Finalize()
{
    CLogFrame("CP11Token::Finalize").Run([&] {
        if (m_slot != nullptr && m_sessions.GetCount() > 0)
            m_slot->SetSpentHandles({m_lastSessionNumber, m_lastObjectHandle});
        releaseSessions();
        SetULong(TOKEN_A_OPEN_SESSIONS, 0);
        SetULong(TOKEN_A_OPEN_RW_SESSIONS, 0);
        releaseObjects();
        if (m_cardConnection && m_slot != nullptr && m_slot->GetChannel() != nullptr) {
            m_slot->GetChannel()->Disconnect(m_cardConnection.get(), CHANNEL_CARD_LEAVE);
            m_cardConnection.reset();
        }
    });
}

void CP11Token::GetInfo(CK_TOKEN_INFO* pInfo) const
{
    CLogFrame("CP11Token::GetInfo", "%p", static_cast<void*>(pInfo)).Run([&] {
        if (pInfo == nullptr)
            throw CP11Exception(CKR_ARGUMENTS_BAD);

        SetPaddedText(pInfo->label, GetString(TOKEN_A_LABEL));
        SetPaddedText(pInfo->manufacturerID, GetString(TOKEN_A_MANUFACTURER));
        SetPaddedText(pInfo->model, GetString(TOKEN_A_MODEL));
        SetPaddedText(pInfo->serialNumber, GetString(TOKEN_A_SERIAL_NUMBER));
        pInfo->flags = GetULong(TOKEN_A_PKCS11_FLAGS);
        pInfo->ulMaxSessionCount = GetULong(TOKEN_A_MAX_SESSIONS);
        pInfo->ulSessionCount = GetULong(TOKEN_A_OPEN_SESSIONS);
        pInfo->ulMaxRwSessionCount = GetULong(TOKEN_A_MAX_RW_SESSIONS);
        pInfo->ulRwSessionCount = GetULong(TOKEN_A_OPEN_RW_SESSIONS);
        pInfo->ulMaxPinLen = GetULong(TOKEN_A_MAX_PIN_LEN);
        pInfo->ulMinPinLen = GetULong(TOKEN_A_MIN_PIN_LEN);
        pInfo->ulTotalPublicMemory = GetULong(TOKEN_A_MAX_PUBLIC_MEM);
        pInfo->ulFreePublicMemory = GetULong(TOKEN_A_FREE_PUBLIC_MEM);
        pInfo->ulTotalPrivateMemory = GetULong(TOKEN_A_MAX_PRIVATE_MEM);
        pInfo->ulFreePrivateMemory = GetULong(TOKEN_A_FREE_PRIVATE_MEM);
        pInfo->hardwareVersion = {GetBool(TOKEN_A_HW_VERSION_MAJOR), GetBool(TOKEN_A_HW_VERSION_MINOR)};
        pInfo->firmwareVersion = {GetBool(TOKEN_A_FW_VERSION_MAJOR), GetBool(TOKEN_A_FW_VERSION_MINOR)};
        memset(pInfo->utcTime, 0, sizeof pInfo->utcTime);
    });
}

void CP11Token::GetMechanismList(CK_MECHANISM_TYPE* pMechanismList, CK_ULONG* pulCount) const
{
    CLogFrame("CP11Token::GetMechanismList", "%p,%p", static_cast<void*>(pMechanismList), static_cast<void*>(pulCount))
        .Run([&] {
            if (pulCount == nullptr)
                throw CP11Exception(CKR_ARGUMENTS_BAD);
            CK_ULONG room = *pulCount;
            *pulCount = m_mechanisms.GetCount();
            if (pMechanismList == nullptr)
                return;
            if (room < *pulCount)
                throw CP11Exception(CKR_BUFFER_TOO_SMALL);
            for (CP11Mechanism* mechanism : m_mechanisms)
                *pMechanismList++ = mechanism->GetType();
        });
}

CP11Mechanism* CP11Token::FindMechanism(CK_MECHANISM_TYPE type) const
{
    return CLogFrame("CP11Token::FindMechanism", "0x%.8lx", type).Run([&] {
        if (IsLogging())
            LogPrint(LOG_DEBUG, "Mechanism : %s\n", GetCkmName(type));
        for (CP11Mechanism* mechanism : m_mechanisms)
            if (mechanism->GetType() == type)
                return mechanism;
        throw CP11Exception(CKR_MECHANISM_INVALID);
    });
}

void CP11Token::GetMechanismInfo(CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* pInfo)
{
    CLogFrame("CP11Token::GetMechanismInfo", "0x%.8lx,%p", type, static_cast<void*>(pInfo)).Run([&] {
        if (IsLogging())
            LogPrint(kLogStyle.mechanismInfoLevel, "Mechanism : %s\n", GetCkmName(type));
        if (pInfo == nullptr)
            throw CP11Exception(CKR_ARGUMENTS_BAD);
        *pInfo = {};
        for (CP11Mechanism* mechanism : m_mechanisms)
            if (mechanism->GetType() == type) {
                mechanism->GetInfo(pInfo);
                return;
            }
        LogPrint(LOG_ERROR, "Unsupported mechanism type ( %s )\n", GetCkmName(type));
        throw CP11Exception(CKR_MECHANISM_INVALID);
    });
}
