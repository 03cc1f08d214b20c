/// The way of all parts of the eiD token to its card.
#pragma once

#include "base/cardlib/cardlib.h"
#include "base/cardlib/transport/known_answers.h"
#include "base/token_eid/token_attributes.h"
#include "common/bytes/secure_bytes.h"
#include "reader/channel.h"

#include <functional>
#include <optional>
#include <vector>

class CP11Token;

namespace eid {

class CCardAccess;

/// The token's label and the names of new containers begin with it.
inline constexpr char kTokenLabel[] = "Talvo+";

/// Keeps other programs off the card for the length of a scope: `const CCardLock lock = card.Lock();` Locks nest, also
/// across threads. The outermost one selects the applet again when the card was reset, or another program has selected
/// its own. CKR_DEVICE_ERROR when the card can't be had, or the applet can't be selected.
class CCardLock
{
public:
    explicit CCardLock(CCardAccess& card);

private:
    const bool m_isOutermost;
    const CChannelLocker m_transaction;
};

/// What the card has kept for GET RESPONSE. It can be a session PIN.
struct pending_answer
{
    bool isGiven = false; // the status word is 9000, and there are data
    CSecureBytes data;
};

/// Owns the card context and the token's copy of the card's change counters, finds roles, and fills the token
/// information. Failures are thrown as CP11Exception, unless the result is a BKMD_RESULT. The caller holds a lock for
/// everything that asks the card, but for the operations that say that they take their own.
class CCardAccess
{
public:
    explicit CCardAccess(CP11Token& token) : m_token(token) {}

    CCardAccess(const CCardAccess&) = delete;
    CCardAccess& operator=(const CCardAccess&) = delete;

    // --- life

    /// Builds the card context and selects the applet; false when the card doesn't have it. Both arguments stay the
    /// caller's and must live until Close.
    [[nodiscard]] bool Open(CChannel* channel, CCardConnection* connection);
    /// Frees the card context and forgets the connection. No card command.
    void Close();

    bool IsOpen() const { return m_context.has_value(); }
    // Null before Open and after Close.
    CChannel* GetChannel() const { return m_channel; }
    CCardConnection* GetConnection() const { return m_connection; }

    // --- the card library

    [[nodiscard]] CCardLock Lock() { return CCardLock(*this); }

    /// Runs steps that only read, and once more when they have failed because the applet was no longer selected. When a
    /// program dies in its transaction, the PC/SC service resets the card, sometimes only after the next one has begun.
    void RunDespiteReset(const std::function<void()>& read);

    /// The first argument of the BKMD_ functions. Only while the card is open.
    BKMD_CARD_DATA& GetContext() { return *m_context; }
    /// What the card has reported so far. Only while the card is open.
    const BKMD_CARD_INFO& GetInfo() const { return m_context->info; }

    /// BKMD_GetInfo, but the card is not asked again for what it has told in this transaction when nothing but
    /// other information or the change counters have been read since.
    [[nodiscard]] BKMD_RESULT AskInfo(BKMD_INFO_TYPE type);
    /// The same; a failure logs "BKMD_GetInfo(<type>) function call failed." and is CKR_DEVICE_ERROR.
    void ReadInfo(BKMD_INFO_TYPE type);
    /// The same for the tries of the PINs. While a PIN counts as never set, it also reads whether that still holds.
    void ReadPinInfo();

    /// Comes before the objects are read. What the card has told of public files and keys when they were last read, it
    /// is not asked again, as long as its change counters stand still.
    void RecallAnswers();

    /// For the result of the BKMD_ReadFile just made: the card delivered the file, but its content is bad.
    bool IsFileDamaged(BKMD_RESULT result);
    /// The valid records of the container map; none when the map is damaged.
    [[nodiscard]] std::vector<container_map_record> ReadValidContainers();

    /// Gets each answer of an exchange, with its status word.
    using answer_observer = std::function<void(const uint8_t* answer, size_t length)>;
    /// GET RESPONSE, repeated once when the card names another length; nothing when the exchange fails. Take no new
    /// lock before it: any other command makes the card forget its answer.
    [[nodiscard]] std::optional<pending_answer> FetchPendingAnswer(const answer_observer& observer = nullptr);

    // --- the card's change counters, named by BK_MD_OPERATION_CHANGE_CACHE_ bits or kAllCacheCounters

    /// Takes the counters of the mask into the token's copy, and returns the bits of all that differed from it.
    /// CKR_DEVICE_ERROR when the cache file can't be read.
    CK_ULONG tokenCacheSynchronize(CK_ULONG mask);
    /// Raises the counters on the card and takes them over, so that the token's own change never looks foreign. When
    /// the card refuses, logs "BKMD_OperationChangeCache function call failed." and throws `failure`.
    void RaiseCounters(CK_ULONG counters, CK_RV failure = CKR_DEVICE_ERROR);

    // --- roles (roles.cpp); with `refresh` the variable PIN information is read first

    /// The first PIN entry of this role and kind, or null.
    const BKMD_PIN_INFO* getRoleInfo(uint32_t role, BKMD_PIN_TYPE kind, bool refresh);
    /// The role of the first entry of this kind that can unblock the holder's PIN, or BK_MD_ROLE_NONE.
    uint32_t findRoleAdmin(BKMD_PIN_TYPE kind, bool refresh);
    /// BK_MD_ROLE_ADMIN when an entry of this kind has that role, else BK_MD_ROLE_NONE.
    uint32_t findRoleAdminEx(BKMD_PIN_TYPE kind, bool refresh);
    /// The administrator's role among the owner PINs: by findRoleAdmin, else by findRoleAdminEx, with a warning for
    /// each that finds none. BK_MD_ROLE_NONE on a card without one.
    uint32_t FindAdminRole(bool refresh = false);
    /// The index of the owner PIN of this role, or -1; also while the card is not open.
    int findOwnerPinIndex(uint32_t role) const;

    // --- the flags of CKA_EID_TOKEN_EXCEPTIONS

    bool HasException(EExceptionFlag flag) const;
    void SetException(EExceptionFlag flag, bool isSet);

    // --- what C_GetTokenInfo reports (token_information.cpp); each takes its own lock

    /// Label, serial number, firmware version and the bounds of PIN lengths.
    void setTokenConstInfo();
    /// The flags that tell of the two PINs. `cachedRole` is the role that the token's PIN cache holds.
    void updateTokenPinInfo(uint32_t cachedRole);
    /// Memory, the bounds of key sizes, and the figures of the hardware-feature object.
    void updateTokenMemoryInfo();

    /// Whether a failure is to be reported as CKR_DEVICE_REMOVED. CP11CardToken::runOperation asks this by itself.
    [[nodiscard]] bool isCardRemoved(CK_RV code) const;

private:
    friend class CCardLock;

    static BKMD_RESULT Transmit(BKMD_CARD_HANDLE handle, const uint8_t* command, size_t commandLength,
                                uint8_t* response, size_t* responseLength);
    [[nodiscard]] BKMD_RESULT InitContext(BKMD_CARD_DATA& context);
    void RequireApplet();

    CP11Token& m_token;
    CChannel* m_channel = nullptr;
    CCardConnection* m_connection = nullptr;
    std::optional<CCardContext> m_context;
    card_cache_record m_cardcf; // as the token has adopted it

    CKnownAnswers m_knownAnswers;
    answer_observer m_observer; // set for the length of FetchPendingAnswer
};

/// The entries that the card has reported, for a loop.
inline BKMD_INFO_LIST<const BKMD_PIN_INFO> GetPinEntries(const BKMD_CARD_INFO& info)
{
    return {info.pins, info.pinCount};
}
/// Either of two features tells so.
inline bool OffersSessionPins(const BKMD_CARD_INFO& info)
{
    return info.HasFeature(BK_MD_FEATURE_SESSION_PIN | BK_MD_FEATURE_SESSION_PIN_EXT_CALL);
}
/// Whether the first of two entries of this record can unblock the second. None administers itself.
bool Administers(const BKMD_CARD_INFO& info, const BKMD_PIN_INFO& administrator, const BKMD_PIN_INFO& entry);

/// What is free. A card can hold more keys than it reports slots, because a container has room for two.
constexpr CK_ULONG GetRest(CK_ULONG total, CK_ULONG used) { return used < total ? total - used : 0; }

/// For a call of the card library: a failure logs "<function> function call failed." and throws `failure`.
void RequireSuccess(BKMD_RESULT result, const char* function, CK_RV failure = CKR_DEVICE_ERROR);

} // namespace eid
