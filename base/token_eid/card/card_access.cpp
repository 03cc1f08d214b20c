#include "base/token_eid/card/card_access.h"

#include "base/cardlib/transport/applet_command.h"
#include "base/token_eid/eid_dialect.h"
#include "pkcs11/slots/token.h"
#include "token/require.h"
#include "token/token_information.h"

#include <algorithm>

namespace eid {
namespace {

constexpr BKMD_RESULT kNoExchange = ~BKMD_RESULT{0};
constexpr uint16_t kStatusSuccess = 0x9000;
constexpr size_t kLongestPendingAnswer = 0xFF;

const char* GetInfoTypeName(BKMD_INFO_TYPE type)
{
#define NAME(constant)                                                                                                 \
    case constant:                                                                                                     \
        return #constant
    switch (type) {
        NAME(BK_MD_INFO_TYPE_CONTAINERS);
        NAME(BK_MD_INFO_TYPE_FREE_INFO);
        NAME(BK_MD_INFO_TYPE_CLN);
        NAME(BK_MD_INFO_TYPE_STATIC_INFO);
        NAME(BK_MD_INFO_TYPE_VARIABLE_INFO);
        NAME(BK_MD_INFO_TYPE_VARIABLE_PIN_INFO);
        NAME(BK_MD_INFO_TYPE_FILES);
        NAME(BK_MD_INFO_TYPE_SESSION_PIN_INFO);
    default:
        return "?";
    }
#undef NAME
}

/// Whether the card's counter differs from the token's copy, which takes it over when the mask names it.
template <typename Counter>
CK_ULONG FollowCounter(Counter& copy, Counter onCard, CK_ULONG bit, CK_ULONG mask)
{
    if (copy == onCard)
        return 0;
    if ((mask & bit) != 0)
        copy = onCard;
    return bit;
}

} // namespace

void RequireSuccess(BKMD_RESULT result, const char* function, CK_RV failure)
{
    Require(result == 0, failure, "%s function call failed.\n", function);
}

CCardLock::CCardLock(CCardAccess& card)
    : m_isOutermost(card.GetConnection() != nullptr && card.GetConnection()->GetEpoch() == 0),
      m_transaction(card.GetChannel(), card.GetConnection())
{
    Require(m_transaction.IsHeld(), CKR_DEVICE_ERROR);
    if (m_isOutermost && card.IsOpen())
        card.RequireApplet();
}

BKMD_RESULT CCardAccess::InitContext(BKMD_CARD_DATA& context)
{
    return BKMD_CardInitStruct(context, reinterpret_cast<BKMD_CARD_HANDLE>(this), Transmit);
}

bool CCardAccess::Open(CChannel* channel, CCardConnection* connection)
{
    m_channel = channel;
    m_connection = connection;
    const CChannelLocker transaction(channel, connection);
    if (transaction.IsHeld() && InitContext(m_context.emplace()) == 0 && BKMD_CheckAppletSelection(*m_context) == 0)
        return true;
    Close();
    return false;
}

void CCardAccess::Close()
{
    m_context.reset();
    m_knownAnswers.Forget();
    m_channel = nullptr;
    m_connection = nullptr;
}

// Who is authenticated is what most transactions ask first anyway, so the check seldom costs a command.
void CCardAccess::RequireApplet()
{
    if (AskInfo(BK_MD_INFO_TYPE_VARIABLE_INFO) != 0)
        RequireSuccess(BKMD_CheckAppletSelection(*m_context), "BKMD_CheckAppletSelection");
}

void CCardAccess::RunDespiteReset(const std::function<void()>& read)
{
    const CK_RV failure = GetFailureOf(read);
    if (failure == CKR_OK)
        return;
    m_knownAnswers.Forget();
    Require(AskInfo(BK_MD_INFO_TYPE_VARIABLE_INFO) != 0 && BKMD_CheckAppletSelection(*m_context) == 0, failure);
    read();
}

BKMD_RESULT CCardAccess::Transmit(BKMD_CARD_HANDLE handle, const uint8_t* command, size_t commandLength,
                                  uint8_t* response, size_t* responseLength)
{
    auto& card = *reinterpret_cast<CCardAccess*>(handle);
    if (card.m_channel == nullptr)
        return kNoExchange;

    const CBuffer question(command, commandLength, false);
    CBuffer answer;
    if (!card.m_knownAnswers.Find(card.m_connection->GetEpoch(), question, answer)) {
        if (!card.m_channel->Transmit(card.m_connection, question, answer)) {
            const auto error = static_cast<BKMD_RESULT>(card.m_channel->GetLastError());
            card.m_knownAnswers.Forget();
            return error != 0 ? error : kNoExchange; // another thread can have used the channel since
        }
        card.m_knownAnswers.Learn(card.m_connection->GetEpoch(), question, answer);
    }
    const CScopedWipe wipe(answer.GetData(), answer.GetLength());
    if (response == nullptr || responseLength == nullptr || *responseLength == 0)
        return kNoExchange;
    if (answer.GetLength() > *responseLength)
        return SCARD_E_INSUFFICIENT_BUFFER;
    *responseLength = answer.GetLength();
    std::copy_n(answer.GetData(), answer.GetLength(), response);
    if (card.m_observer)
        card.m_observer(response, *responseLength);
    return 0;
}

BKMD_RESULT CCardAccess::AskInfo(BKMD_INFO_TYPE type) { return BKMD_GetInfo(*m_context, &m_context->info, type); }

void CCardAccess::ReadInfo(BKMD_INFO_TYPE type)
{
    Require(AskInfo(type) == 0, CKR_DEVICE_ERROR, "BKMD_GetInfo(%s) function call failed.\n", GetInfoTypeName(type));
}

// Another program can have set the PIN. To set it "for the first time" then would cost it a try.
void CCardAccess::ReadPinInfo()
{
    const auto entries = GetPinEntries(GetInfo());
    const bool lacksPin = std::any_of(entries.begin(), entries.end(), [](const BKMD_PIN_INFO& entry) {
        return entry.kind == BK_MD_PIN_TYPE_OWNER_PIN && entry.notInitialised;
    });
    if (lacksPin)
        ReadInfo(BK_MD_INFO_TYPE_STATIC_INFO);
    ReadInfo(BK_MD_INFO_TYPE_VARIABLE_PIN_INFO);
}

void CCardAccess::RecallAnswers()
{
    card_cache_record onCard;
    uint32_t counters = 0; // also those of a damaged file: then there is nothing to go by
    if (!HasException(CKF_EX_NO_CARD_CACHE) && AskInfo(BK_MD_INFO_TYPE_VARIABLE_INFO) == 0 &&
        GetInfo().authenticatedRoles == BK_MD_ROLE_NONE && BKMD_ReadCacheFile(*m_context, &onCard) == 0)
        counters = uint32_t{onCard.containersFreshness} << 16 | onCard.filesFreshness;
    m_knownAnswers.Begin(counters != 0 ? m_connection->GetEpoch() : 0, counters);
}

bool CCardAccess::IsFileDamaged(BKMD_RESULT result)
{
    const bool isDamaged = BKMD_IsFileDamaged(*m_context, result);
    if (isDamaged)
        m_knownAnswers.Forget();
    return isDamaged;
}

// BKMD_Usage_GetContainersInfo would also read every certificate and key, and fail for one that is damaged.
std::vector<container_map_record> CCardAccess::ReadValidContainers()
{
    CCardBuffer map;
    const BKMD_RESULT result = BKMD_ReadFile(*m_context, BK_MD_DIR_MSCP, BK_MD_FILE_CONTAINER_MAP, &map);
    // An interrupted recycling leaves no map, and only a token that starts can repeat it.
    if (result == SCARD_E_FILE_NOT_FOUND || IsFileDamaged(result) ||
        (result == 0 && !cardlib::IsMapLength(map.GetLength())))
        return {};
    RequireSuccess(result, "BKMD_Usage_GetContainersInfo");

    std::vector<container_map_record> records;
    for (size_t index = 0; index < map.GetLength() / kMapRecordSize; ++index) {
        const container_map_record record = LoadMapRecord(map.GetData(), index);
        if ((record.flags & kContainerValid) != 0)
            records.push_back(record);
    }
    return records;
}

std::optional<pending_answer> CCardAccess::FetchPendingAnswer(const answer_observer& observer)
{
    BKMD_TRANSPORT& transport = m_context->transport;
    const CScopedWipe wipe(transport.response, sizeof transport.response);
    m_observer = observer;
    const BKMD_RESULT result = cardlib::SendGetResponse(*m_context, kLongestPendingAnswer);
    m_observer = nullptr;
    if (result != 0)
        return std::nullopt;
    if (transport.GetStatusWord() != kStatusSuccess || transport.GetDataLength() == 0)
        return pending_answer{};
    return pending_answer{true, CSecureBytes(transport.response, transport.response + transport.GetDataLength())};
}

CK_ULONG CCardAccess::tokenCacheSynchronize(CK_ULONG mask)
{
    const auto synchronize = [&] {
        card_cache_record onCard;
        Require(BKMD_ReadCacheFile(*m_context, &onCard) == 0, CKR_DEVICE_ERROR);
        return FollowCounter(m_cardcf.pinFreshness, onCard.pinFreshness, BK_MD_OPERATION_CHANGE_CACHE_PIN, mask) |
               FollowCounter(m_cardcf.containersFreshness, onCard.containersFreshness,
                             BK_MD_OPERATION_CHANGE_CACHE_CONTAINERS, mask) |
               FollowCounter(m_cardcf.filesFreshness, onCard.filesFreshness, BK_MD_OPERATION_CHANGE_CACHE_FILES, mask);
    };
    return CMethodFrame(kEidDialect, __func__, mask).Run(synchronize, LOG_DEBUG); // a failure has no line
}

void CCardAccess::RaiseCounters(CK_ULONG counters, CK_RV failure)
{
    RequireSuccess(BKMD_OperationChangeCache(*m_context, counters), "BKMD_OperationChangeCache", failure);
    tokenCacheSynchronize(counters);
}

bool CCardAccess::HasException(EExceptionFlag flag) const
{
    return (m_token.GetULong(CKA_EID_TOKEN_EXCEPTIONS) & flag) != 0;
}

void CCardAccess::SetException(EExceptionFlag flag, bool isSet)
{
    const CK_ULONG others = m_token.GetULong(CKA_EID_TOKEN_EXCEPTIONS) & ~flag;
    StoreNumber(m_token, CKA_EID_TOKEN_EXCEPTIONS, isSet ? others | flag : others);
}

bool CCardAccess::isCardRemoved(CK_RV code) const
{
    return CMethodFrame(kEidDialect, __func__, code).NamesResultBy(TrueFalseCapitals).Run([&] {
        const bool isUnspecific = code == CKR_GENERAL_ERROR || code == CKR_DEVICE_ERROR || code == CKR_DEVICE_MEMORY;
        return isUnspecific && m_connection != nullptr && m_connection->GetCardStatus() != CARD_STATUS_PRESENT;
    });
}

} // namespace eid
