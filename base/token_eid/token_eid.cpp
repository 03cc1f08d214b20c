// The eiD token's life, from the probe of a new card to its end.

#include "base/token_eid/token_eid.h"

#include "base/token_eid/eid_dialect.h"
#include "token/require.h"
#include "token/token_information.h"

using namespace eid;

namespace {

constexpr char kTokenModel[] = "Gemalto TOP GX4";
constexpr char kIgnoredLanguage[] = "cs"; // the settings know Czech only as "cz"
constexpr CK_ULONG kEveryCounter = ~0UL;

} // namespace

CP11Token_eiD::CP11Token_eiD(CP11Slot* slot)
    : CP11CardToken(slot, kEidDialect), m_card(*this), m_loginState(*this, m_card, m_store),
      m_dialogs(*this, m_card, m_loginState), m_filler(kEidDialect),
      m_store(*this, m_card, m_filler, m_loginState.GetAuthenticator()),
      m_administration(*this, m_card, m_loginState, m_dialogs, m_store),
      m_login(*this, m_card, m_loginState, m_dialogs, m_administration, m_store),
      m_privateKeys(*this, m_card, m_loginState.GetAuthenticator(), m_store.GetContainers())
{
    CMethodFrame(kEidDialect, __func__, slot).FailsWith(kEidDashFailure).ReturnsWith(kBareReturn).Run([&] {
        setParts(m_store, m_privateKeys, m_filler);
        addOwnAttributes();
        StoreDescription(*this, kTokenLabel, kTokenModel);
    });
}

void CP11Token_eiD::addOwnAttributes()
{
#define ADD(kind, type, ...) Add##kind(type, __VA_ARGS__, #type)
    const std::string paths = GetConfigurationPaths();
    ADD(ULong, CKA_EID_TOKEN_EXCEPTIONS, 0);
    ADD(Bytes, CKA_EID_TOKEN_CONFIGURATION_PATH, paths.data(), paths.size());
    ADD(String, CKA_EID_TOKEN_LANGUAGE, nullptr);
    ADD(ULong, CKA_EID_TOKEN_DLGTIMEOUT, 0);
    ADD(ULong, CKA_EID_TOKEN_SIGPINPOLICY, 0);
    ADD(String, CKA_EID_TOKEN_PIN_PROVIDER, nullptr);
    ADD(ULong, CKA_EID_TOKEN_SESSION_PIN_EXT_CALL, 0);
    ADD(ULong, CKA_EID_TOKEN_NO_AUTH_RECYCLING, 0);
    ADD(Bool, CKA_EID_EMULATE_AUTH_SESSION_USER, CK_FALSE);
#undef ADD
}

CP11Token_eiD::~CP11Token_eiD()
{
    CMethodFrame frame(kEidDialect, __func__);
    GetFailureOf([&] { frame.ReturnsWith(kBareReturn).Run([&] { Finalize(); }); });
}

bool CP11Token_eiD::IsKnown()
{
    const auto open = [&](CChannel* channel, CCardConnection* connection) { return m_card.Open(channel, connection); };
    return CMethodFrame(kEidDialect, __func__).Run([&] { return probeCard(open); });
}

void CP11Token_eiD::Initialize()
{
    CMethodFrame(kEidDialect, __func__).Run([&] { startCard([&] { readCard(); }); });
}

void CP11Token_eiD::readCard()
{
    const bool isOpen = m_card.IsOpen() || m_card.Open(m_slot->GetChannel(), GetCardConnection());
    Require(isOpen, CKR_TOKEN_NOT_PRESENT, "BKMD_CheckAppletSelection function call failed.\n");
    m_loginState.Initialize();
    const CCardLock lock = m_card.Lock();
    m_card.RunDespiteReset([&] { readInformation(); });
}

void CP11Token_eiD::readInformation()
{
    readAppletFeatures();
    uint8_t index = 0;
    if (BKMD_HasDeviceCertificate(m_card.GetContext(), &index))
        LogPrint(LOG_INFO, "Card contains device certificate (%d).\n", index);
    ReadSharedSettings(*this, kIgnoredLanguage);
    detectPinPad();

    m_card.tokenCacheSynchronize(kEveryCounter);
    setMechanisms();
    m_card.setTokenConstInfo();
    m_card.RecallAnswers(); // for the first session
    m_loginState.updateTokenPinInfo();
    m_card.updateTokenMemoryInfo();
}

/// The setting can switch off what the applet offers. A session PIN ends with the next login of any program and with a
/// reset, which a PIN that the token holds itself outlasts. So where the setting is missing, only a keypad needs them.
bool CP11Token_eiD::wantsSessionPins()
{
    const std::optional<uint64_t> setting = ReadNumberSetting(*this, "SessionPinP11");
    if (setting)
        LogPrint(LOG_INFO, "Config[SessionPinP11] : %d\n", static_cast<int>(*setting));
    const bool isWanted = setting ? *setting == 1 : mayUsePinPad();
    LogPrint(LOG_INFO, "Session PIN usage : %s\n", isWanted ? "YES" : "NO");
    return isWanted;
}

bool CP11Token_eiD::mayUsePinPad()
{
    const bool isBarred = (ReadNumberSetting(*this, "ExceptionP11").value_or(0) & CKF_EX_NO_PPAD_SUPPORT) != 0;
    return !isBarred && CPinPad::CheckPinPad(m_card.GetChannel(), m_card.GetConnection(), &m_dialogs);
}

void CP11Token_eiD::readAppletFeatures()
{
    if (m_card.AskInfo(BK_MD_INFO_TYPE_APPLET_FEATURES) != 0)
        return LogPrint(LOG_WARNING, "Applet features are not supported !\n");
    const BKMD_CARD_INFO& info = m_card.GetInfo();
    LogPrint(LOG_INFO, "Applet features :\n");
    LogDump(LOG_INFO, info.appletFeatures, sizeof info.appletFeatures);

    if (OffersSessionPins(info)) {
        StoreNumber(*this, CKA_EID_TOKEN_SESSION_PIN_EXT_CALL, info.HasFeature(BK_MD_FEATURE_SESSION_PIN_EXT_CALL));
        m_loginState.SetSessionPinUse(wantsSessionPins());
    }
    if (info.HasFeature(BK_MD_FEATURE_FREE_NON_AUTHENTICATED)) {
        LogPrint(LOG_INFO, "Recyclation withou authentication is supported !\n");
        StoreNumber(*this, CKA_EID_TOKEN_NO_AUTH_RECYCLING, 1);
    }
}

// A PIN pad serves only together with session PINs: the token must be able to authenticate the card again.
void CP11Token_eiD::detectPinPad()
{
    if (!CPinPad::CheckPinPad(m_card.GetChannel(), m_card.GetConnection(), &m_dialogs))
        return;
    if (m_card.HasException(CKF_EX_NO_PPAD_SUPPORT))
        return LogPrint(LOG_WARNING, "PinPad is not enabled (CKF_EX_NO_PPAD_SUPPORT).\n");
    LogPrint(LOG_INFO, "PinPad is enabled.\n");
    if (!m_loginState.UsesSessionPin())
        return LogPrint(LOG_WARNING, "PinPad is not supported (Session PIN is not supported).\n");
    LogPrint(LOG_INFO, "PinPad is supported (Session PIN is supported).\n");
    StoreNumber(*this, TOKEN_A_PKCS11_FLAGS, GetULong(TOKEN_A_PKCS11_FLAGS) | CKF_PROTECTED_AUTHENTICATION_PATH);
}

void CP11Token_eiD::Finalize()
{
    CMethodFrame(kEidDialect, __func__).Run([&] {
        m_loginState.Finalize();
        m_card.Close();
        m_store.Release(); // the base class deletes whatever is left in the list of objects
        CP11CardToken::Finalize();
    });
}
