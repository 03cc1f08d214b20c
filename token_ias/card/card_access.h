/// The way of all parts of the token to its card.
#pragma once

#include "common/card_records.h"
#include "md/card_wrapper.h"
#include "reader/channel.h"
#include "token_ias/token_attributes.h"

#include <functional>
#include <optional>

class CP11Token;

/// Owns the card object and the token's copy of the card's change counters, makes wrappers and locks, and fills the
/// token information. Failures are thrown as CP11Exception, unless the result is a bool.
class CCardAccess
{
public:
    /// Wrappers ask `config`, which must live as long as this object.
    CCardAccess(CP11Token& token, CMDWrapperConfig* config);

    CCardAccess(const CCardAccess&) = delete;
    CCardAccess& operator=(const CCardAccess&) = delete;

    /// The dialogs lean on this object themselves, so they join later.
    void SetPinFactory(CMDPinFactory* factory) { m_pinFactory = factory; }
    CMDPinFactory* GetPinFactory() const { return m_pinFactory; }

    // --- life

    /// Builds the card object; false when the card is not of this edition, or not genuine. Both arguments stay the
    /// caller's and must live until Close.
    [[nodiscard]] bool Open(CChannel* channel, CCardConnection* connection);
    /// Releases the card object, ends a kept transaction and forgets the connection.
    void Close();

    // Null before Open and after Close.
    CChannel* GetChannel() const { return m_channel; }
    CCardConnection* GetConnection() const { return m_connection; }
    c_ias_card* GetCard() const { return m_card.get(); }

    // --- wrappers and transactions

    /// Keeps other programs off the card while the result lives: `const CChannelLocker lock = card.Lock();`
    [[nodiscard]] CChannelLocker Lock() const { return CChannelLocker(m_channel, m_connection); }

    /// A wrapper that knows the token's configuration and opens no dialog.
    [[nodiscard]] CMDWrapper MakeWrapper() const { return CMDWrapper(m_config, GetCard()); }
    /// A wrapper that may ask for PINs through the token's dialogs.
    [[nodiscard]] CMDWrapper MakeDialogWrapper() const { return CMDWrapper(m_pinFactory, GetCard()); }
    /// A wrapper on the card alone.
    [[nodiscard]] CMDWrapper MakePlainWrapper() const { return CMDWrapper(GetCard()); }

    /// Runs steps that only read, in a transaction, and once more when the card was reset meanwhile. When a program
    /// dies in its transaction, the PC/SC service resets the card, sometimes only after the next one has begun.
    void RunDespiteReset(const std::function<void()>& read);

    /// Leaves the transaction of `lock` open, until EndKeptTransaction or Close.
    void KeepTransaction(CChannelLocker& lock);
    bool KeepsTransaction() const { return m_keepsTransaction; }
    /// Does nothing when none is kept.
    void EndKeptTransaction();

    // --- the card's change counters; `flags` select them as in CMDWrapper::ReadCacheFile

    /// Takes the selected counters into the token's copy. `changed` gets the flags of all that differed from it.
    bool ReadCacheFile(unsigned long flags, unsigned long* changed = nullptr);
    /// Raises the counters on the card and takes them over, so that the token's own change never looks foreign.
    bool UpdateCacheFile(unsigned long flags);
    /// CMDWrapper::TellOfChangedPin, with which the token's own change doesn't look foreign.
    bool TellOfChangedPin() { return UpdateCacheFile(MD_OPERATION_CHANGE_CACHE_PIN); }

    /// How often the token has noticed that another program had changed a PIN.
    unsigned long GetForeignPinChanges() const { return m_foreignPinChanges; }
    /// The same after a look at the card's PIN counter; nothing when that can't be read.
    std::optional<unsigned long> ReadForeignPinChanges();

    // --- the flags of CKA_IAS_TOKEN_EXCEPTIONS

    bool HasException(EExceptionFlag flag) const;
    void SetException(EExceptionFlag flag, bool isSet);

    // --- what C_GetTokenInfo reports

    /// Label, serial number, versions, and the bounds of PIN lengths and key sizes.
    void initTokenConstInfo();
    /// The flags that tell of the two PINs. `holdsLogin`: the login authenticator holds a role. `acceptedRole`: the
    /// card has just accepted its PIN, which therefore has all its tries.
    void updateTokenPinInfo(bool holdsLogin, unsigned long acceptedRole);
    /// Free memory, and the counts of key slots in the hardware-feature object.
    void updateTokenMemoryInfo();

    /// CKR_DEVICE_REMOVED in the place of an unspecific failure when the card is gone; else the code itself.
    [[nodiscard]] CK_RV checkCardRemoved(CK_RV code) const;

private:
    CP11Token& m_token;
    CMDWrapperConfig* const m_config;
    CMDPinFactory* m_pinFactory = nullptr;

    CChannel* m_channel = nullptr;
    CCardConnection* m_connection = nullptr;
    CMDCardPtr m_card;
    card_cache_record m_cardCacheSnapshot;
    unsigned long m_foreignPinChanges = 0;
    bool m_keepsTransaction = false;
};
