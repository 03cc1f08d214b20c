#include "token_ias/card/card_access.h"

#include "pkcs11/api/log_frame.h"
#include "pkcs11/slots/token.h"
#include "token/require.h"

#include <utility>

CCardAccess::CCardAccess(CP11Token& token, CMDWrapperConfig* config) : m_token(token), m_config(config) {}

bool CCardAccess::Open(CChannel* channel, CCardConnection* connection)
{
    m_card = CMDWrapper::Initialize(channel, connection, true);
    if (m_card == nullptr)
        return false;
    m_channel = channel;
    m_connection = connection;
    return true;
}

void CCardAccess::Close()
{
    CMDWrapper::Finalize(m_card.release());
    EndKeptTransaction();
    m_channel = nullptr;
    m_connection = nullptr;
}

void CCardAccess::RunDespiteReset(const std::function<void()>& read)
{
    const unsigned long epoch = m_connection->GetEpoch();
    const CK_RV failure = GetFailureOf(read);
    // The host may have heard of the reset too early. Then every command fails until the applet is selected again.
    if (m_connection->GetEpoch() == epoch && (failure == CKR_OK || CMDWrapper::IsAppletSelected(*m_card)))
        return Require(failure == CKR_OK, failure);
    Require(CMDWrapper::EnsureAppletSelected(m_card.get()), failure != CKR_OK ? failure : CKR_DEVICE_ERROR);
    read();
}

void CCardAccess::KeepTransaction(CChannelLocker& lock)
{
    if (!lock.IsHeld() || m_keepsTransaction)
        return;
    lock.Detach();
    m_keepsTransaction = true;
}

void CCardAccess::EndKeptTransaction()
{
    if (std::exchange(m_keepsTransaction, false))
        (void)m_channel->EndExclusive(m_connection); // fails only when the card has gone
}

bool CCardAccess::ReadCacheFile(unsigned long flags, unsigned long* changed)
{
    return MakeWrapper().ReadCacheFile(flags, &m_cardCacheSnapshot, changed);
}

bool CCardAccess::UpdateCacheFile(unsigned long flags)
{
    const CChannelLocker lock = Lock(); // nobody else's change slips in between
    return MakeWrapper().UpdateCacheFile(flags) && ReadCacheFile(flags);
}

std::optional<unsigned long> CCardAccess::ReadForeignPinChanges()
{
    unsigned long changed = 0;
    if (!ReadCacheFile(MD_OPERATION_CHANGE_CACHE_PIN, &changed))
        return std::nullopt;
    if ((changed & MD_OPERATION_CHANGE_CACHE_PIN) != 0)
        ++m_foreignPinChanges;
    return m_foreignPinChanges;
}

bool CCardAccess::HasException(EExceptionFlag flag) const
{
    return (m_token.GetULong(CKA_IAS_TOKEN_EXCEPTIONS) & flag) != 0;
}

void CCardAccess::SetException(EExceptionFlag flag, bool isSet)
{
    const CK_ULONG flags = m_token.GetULong(CKA_IAS_TOKEN_EXCEPTIONS);
    Require(m_token.SetULong(CKA_IAS_TOKEN_EXCEPTIONS, isSet ? flags | flag : flags & ~flag), CKR_HOST_MEMORY);
}

CK_RV CCardAccess::checkCardRemoved(CK_RV code) const
{
    const bool isUnspecific = code == CKR_GENERAL_ERROR || code == CKR_DEVICE_ERROR || code == CKR_DEVICE_MEMORY;
    if (!isUnspecific || m_connection == nullptr)
        return code;
    const unsigned long status = m_connection->GetCardStatus();
    if (status != CARD_STATUS_ABSENT && status != CARD_STATUS_UNKNOWN)
        return code;
    LogPrint(LOG_ERROR, "Card not present ( %s )\n",
             status == CARD_STATUS_ABSENT ? "CARD_STATUS_ABSENT" : "CARD_STATUS_UNKNOWN");
    return CKR_DEVICE_REMOVED;
}
