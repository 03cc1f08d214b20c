/// How a new key gets into its slot on the card: by import, or by generation.
#pragma once

#include "md/card_wrapper.h"
#include "md/containers/key_slot.h"

/// For the length of one CMDWrapper::CreateContainerKey, which has switched secure messaging on. Import and Generate
/// return whether the key is smaller than its slot, and throw c_ias_exception.
class CKeyPlacement
{
public:
    /// `origin` may be null.
    CKeyPlacement(CMDWrapper& wrapper, c_ias_applet& applet, CMDNotify& notify, uint8_t containerIndex,
                  const md_key_slot& slot, MD_KOV_DATA* origin, unsigned long originVersion)
        : m_wrapper(wrapper), m_applet(applet), m_notify(notify), m_containerIndex(containerIndex), m_slot(slot),
          m_origin(origin), m_originVersion(originVersion)
    {}
    ~CKeyPlacement();

    CKeyPlacement(const CKeyPlacement&) = delete;
    CKeyPlacement& operator=(const CKeyPlacement&) = delete;

    [[nodiscard]] bool Import(const MD_RSA_KEY_DATA& data);
    [[nodiscard]] bool Generate(const MD_RSA_KEY_DATA& data);
    [[nodiscard]] bool Import(const MD_ECC_KEY_DATA& data);
    [[nodiscard]] bool Generate(const MD_ECC_KEY_DATA& data);

private:
    // Between the hooks.
    void RunImport(const std::function<bool()>& putKey);
    void RunGeneration(const std::function<void()>& steps);

    /// With the record of its origin, where the caller wants one and the card keeps one for this key. False when the
    /// card refuses to generate it; the applet then tells why.
    [[nodiscard]] bool GenerateKeyPair(const c_ias_applet_key& key);
    void AuthenticateWithStaticKeys();

    CMDWrapper& m_wrapper;
    c_ias_applet& m_applet;
    CMDNotify& m_notify;
    const uint8_t m_containerIndex;
    const md_key_slot& m_slot;
    MD_KOV_DATA* const m_origin;
    const unsigned long m_originVersion;
    std::unique_ptr<CMDKovSession> m_originSession;
};
