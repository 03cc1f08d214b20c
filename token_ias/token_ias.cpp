// The IAS token's life, from the probe of a new card to its end.

#include "token_ias/token_ias.h"

#include "common/edition.h"
#include "token/require.h"
#include "token/token_information.h"
#include "token_ias/ias_dialect.h"
#include "token_ias/mechanism_table.h"
#include "token_ias/token_settings.h"
#include "token_ias/variant/admin_key_end.h"

namespace {

/// A PIN pad serves only with a card that gives session PINs: the token must be able to present the PIN again.
bool HasUsablePinPad(const CCardAccess& card, CPinPadConfig& config)
{
    // The switch is tested first, so that with CKF_EX_NO_PPAD_SUPPORT set the reader is not even
    // asked.
    if (card.HasException(CKF_EX_NO_PPAD_SUPPORT)) {
        LogPrint(LOG_WARNING, "PinPad operations disabled (CKF_EX_NO_PPAD_SUPPORT).\n");
        return false;
    }
    // The reader is asked first, and the card only if there is a PIN pad. CheckPinPad also
    // receives the configuration that the dialogs use later.
    if (!CPinPad::CheckPinPad(card.GetChannel(), card.GetConnection(), &config) ||
        !card.MakeWrapper().DetectSessionPin())
        return false;
    LogPrint(LOG_WARNING, "PinPad operations enabled !\n");
    return true;
}

} // namespace

// The parts take references to one another, and GetAuthenticator and GetContainers are called
// during construction. Members are built in the order of their declaration, so in the class each
// part must stay below those it is given here.
CP11TokenIAS::CP11TokenIAS(CP11Slot* slot)
    : CP11CardToken(slot, kIasDialect), m_card(*this, this), m_loginState(*this, m_card),
      m_dialogs(*this, m_card, m_loginState), m_store(*this, m_card, m_filler, m_loginState.GetAuthenticator()),
      m_administration(*this, m_card, m_loginState, m_dialogs, m_store),
      m_login(*this, m_card, m_loginState, m_dialogs, m_administration, m_store),
      m_privateKeys(*this, m_card, m_loginState, m_store.GetContainers()),
      m_vendorAttributes({*this, m_card, m_loginState, m_dialogs, m_store})
{
    CMethodFrame(kIasDialect, __func__, slot).Run([&] {
        // The base class is built before the parts and can only be told of them now.
        setParts(m_store, m_privateKeys, m_filler);
        addOwnAttributes();
        StoreDescription(*this, kEditionCard.tokenLabel, kEditionCard.tokenModel);
    });
}

void CP11TokenIAS::addOwnAttributes()
{
// The attribute's name is passed along as text: ADD(Bool, CKA_IAS_PIN_ROLE_3, CK_FALSE) becomes
// AddBool(CKA_IAS_PIN_ROLE_3, CK_FALSE, "CKA_IAS_PIN_ROLE_3").
#define ADD(kind, type, ...) Add##kind(type, __VA_ARGS__, #type)
    const std::string paths = GetConfigurationPaths();
    ADD(ULong, CKA_IAS_TOKEN_EXCEPTIONS, 0);
    ADD(Bytes, CKA_IAS_TOKEN_CONFIGURATION_PATH, paths.data(), paths.size());
    ADD(String, CKA_CUSTOM_TOKEN_LANGUAGE, nullptr);
    ADD(ULong, CKA_ICUSTOM_TOKEN_DLGTIMEOUT, 0);
    ADD(String, CKA_IAS_TOKEN_PIN_PROVIDER, nullptr);
    ADD(ULong, CKA_IAS_TOKEN_SESSION_PIN_EXT_CALL, 0);
    ADD(Bool, CKA_IAS_PIN_ROLE_3, CK_FALSE);
    ADD(Bool, CKA_IAS_PIN_ROLE_4, CK_FALSE);
    ADD(Bool, CKA_IAS_PIN_ROLE_5, CK_FALSE);
    ADD(Bool, CKA_IAS_PIN_ROLE_6, CK_FALSE);
    ADD(Bool, CKA_IAS_PIN_ROLE_7, CK_FALSE);
    ADD(ULong, CKA_IAS_PIN_CACHE_TYPE, PIN_CACHE_NONE);
    ADD(ULong, CKA_IAS_PIN_CACHE_VALUE, 0);
    ADD(ULong, CKA_IAS_PIN_CACHE_VALUE_CURRENT, 0);
    ADD(ULong, CKA_IAS_PIN_APCUP, 0);
    ADD(ULong, CKA_IAS_PIN_APCUPL, 0);
    ADD(ULong, CKA_IAS_KOV_VERSION, 0);
    ADD(Bool, CKA_CUSTOM_EMULATE_SESSION_USER, CK_FALSE);
#undef ADD
}

CP11TokenIAS::~CP11TokenIAS()
{
    // The parts are still alive in the destructor's body, so Finalize can use them; by the time
    // the base class is destroyed they are gone. An exception that left a destructor would end the
    // program.
    try {
        CMethodFrame(kIasDialect, __func__).Run([&] { Finalize(); });
    } catch (const CP11Exception&) {
        // logged; a destructor goes through
    }
}

bool CP11TokenIAS::IsKnown()
{
    const auto open = [&](CChannel* channel, CCardConnection* connection) { return m_card.Open(channel, connection); };
    return CMethodFrame(kIasDialect, __func__).Run([&] { return probeCard(open); });
}

void CP11TokenIAS::Initialize()
{
    CMethodFrame(kIasDialect, __func__).Run([&] { startCard([&] { readCard(); }); });
}

void CP11TokenIAS::readCard()
{
    // The card may still be open from IsKnown, and is then not opened a second time.
    const bool isOpen = m_card.GetCard() != nullptr || m_card.Open(m_slot->GetChannel(), GetCardConnection());
    Require(isOpen, CKR_TOKEN_NOT_RECOGNIZED);
    const CChannelLocker lock = m_card.Lock();
    m_loginState.Initialize();
    // The settings have to be read before readInformation, which asks for exception flags such as
    // CKF_EX_NO_PPAD_SUPPORT.
    ReadTokenSettings(*this);
    m_card.RunDespiteReset([&] { readInformation(); });
}

void CP11TokenIAS::readInformation()
{
    if (HasUsablePinPad(m_card, m_dialogs))
        SetULong(TOKEN_A_PKCS11_FLAGS, GetULong(TOKEN_A_PKCS11_FLAGS) | CKF_PROTECTED_AUTHENTICATION_PATH);

    m_card.MakeWrapper().ReloadCardInfo();
    (void)m_card.ReadCacheFile(kAllCacheCounters); // a card without counters still serves
    initMechanisms(GetIasMechanisms(*this));
    m_card.initTokenConstInfo();
    m_loginState.updateTokenPinInfo();
    m_card.updateTokenMemoryInfo();
}

void CP11TokenIAS::Finalize()
{
    CMethodFrame(kIasDialect, __func__).Run([&] {
        // A token that was never initialised, or is finalised again, has no card, and skips the
        // steps that need one. The block also ends the lock before Close is called below.
        if (m_card.GetCard() != nullptr) {
            const CChannelLocker lock = m_card.Lock();
            m_loginState.Finalize();
            endAdminKey(m_card, EWorkEnd::AllSessionsClosed);
        }
        m_dialogs.ReleasePinPadContext();
        m_card.Close();
        // The store owns its objects, so they must leave the list before the base class finalises;
        // otherwise they would be deleted twice.
        m_store.Release(); // the base class deletes whatever is left in the list of objects
        CP11CardToken::Finalize();
    });
}

bool CP11TokenIAS::IsEnabledConfig(unsigned long question)
{
    return CMethodFrame(kIasDialect, __func__, question).Run([&] {
        // Only the question about the cache file can be answered with yes, and only while
        // CKF_EX_NO_CARD_CACHE is set; any other question gets false.
        return question == MD_CONFIG_BYPASS_CACHE_FILE && m_card.HasException(CKF_EX_NO_CARD_CACHE);
    });
}
