/// What RSA and EC keys share on their way into a container.
#include "md/containers/key_placement.h"

#include "common/log/log.h"
#include "md/notified_step.h"
#include "md/refusal.h"
#include "md/variant/key_slots.h"

namespace {

// Throws for an operation that is neither generating nor importing, and for a null key.
// FillContainer hands this to Run as its argument check, apart from the steps that dereference the
// key.
void CheckKeyArguments(uint32_t operation, const void* key)
{
    if (operation != MD_KEY_GENERATE && operation != MD_KEY_IMPORT)
        Refuse(kScardInvalidParameter, "Invalid parameter [Operation=0x%.8lx].\n", uint64_t{operation});
    if (key == nullptr)
        Refuse(kScardInvalidParameter, "Invalid parameter [pKeyData=%p].\n", key);
}

// Finds the slot by the key reference that the caller's data names, not by the container index,
// which serves only the log line here. No slot with that reference and a slot that does not allow
// the operation both end in kScardNoKeyContainer. The slot is returned as a copy, so it does not
// depend on the card's list afterwards.
md_key_slot RequireReadySlot(c_ias_card& card, uint8_t index, uint8_t keyReference, bool imports)
{
    const c_ias_key_info* record = ProvideKeySlots(card).find_by_key_reference(keyReference);
    require_ias(record != nullptr, kScardNoKeyContainer);
    const md_key_slot slot(*record);
    if (!slot.Allows(imports ? kKeyMayBeImported : kKeyMayBeGenerated))
        Refuse(kScardNoKeyContainer, "Container[%d] no ready to %s key.\n", index, imports ? "import" : "generate");
    return slot;
}

// Joins three bits for the key map: valid, exactly one of exchange or signature, and remapped
// where the key's kind differs from the slot's. ReadKeyKind looks at the remapped bit later to
// decide whether it must ask the card for the real size.
uint8_t GetMapFlags(const md_key_slot& slot, bool isSignatureContainer, bool isRemapped)
{
    return kKeyMapValid |
           (IsMappedAsExchangeKey(slot.usage, isSignatureContainer) ? kKeyMapExchange : kKeyMapSignature) |
           (isRemapped ? kKeyMapRemapped : 0);
}

} // namespace

// The session is still here when generation has thrown or the card has refused the key, so it is
// released on every way out. Without an origin record it was not begun and there is nothing to
// release.
CKeyPlacement::~CKeyPlacement()
{
    if (m_originSession != nullptr)
        m_wrapper.KOV_Release(std::move(m_originSession));
}

void CKeyPlacement::RunImport(const std::function<bool()>& putKey)
{
    // A hook that reports failure ends the import here, before putKey has sent anything to the
    // card.
    require_ias(m_notify.OnKeyImportBegin(0, m_containerIndex, m_slot.IsForSigning()), m_notify);
    RunAndTell(m_notify, &CMDNotify::OnKeyImportEnd, [&] { require_ias(putKey(), m_applet); });
}

void CKeyPlacement::RunGeneration(const std::function<void()>& steps)
{
    require_ias(m_notify.OnKeyGenerateBegin(0, m_containerIndex, m_slot.IsForSigning()), m_notify);
    RunAndTell(m_notify, &CMDNotify::OnKeyGenerateEnd, steps);
}

/// Replaces the session that the terminal's certificate has begun. Secure messaging is off afterwards.
void CKeyPlacement::AuthenticateWithStaticKeys()
{
    m_applet.get_sm_provider()->switch_off();
    require_ias(m_applet.mutual_authenticate(kIasUsualKeySet), m_applet);
}

bool CKeyPlacement::GenerateKeyPair(const c_ias_applet_key& key)
{
    // Three things decide: the caller passed a record to fill, and either the wrapper has KOV
    // enabled or the slot's usage has the non-repudiation bit. With a null m_origin the rest is
    // not evaluated and the key is generated plainly.
    const bool recordsOrigin = m_origin != nullptr && (m_wrapper.IsKovEnabled() || m_slot.Allows(kKeyNonRepudiation));
    if (recordsOrigin) {
        m_origin->keyReference = m_slot.reference;
        if (!m_wrapper.KOV_Initialize(&m_originSession, m_originVersion)) { // the key is made all the same
            // Authentication leaves secure messaging off, so the flags must be set after it, or
            // the key pair would be generated without secure messaging.
            AuthenticateWithStaticKeys();
            m_applet.get_sm_provider()->set_flags(kSmOn);
        }
    }
    // Returning at once keeps the applet's last status word and error as the refusal left them.
    // Generate for RSA reads both to choose what it throws.
    if (!m_applet.generate_key_pair(key))
        return false;
    if (recordsOrigin) {
        require_ias(m_wrapper.KOV_Finalize(m_originSession.get(), m_origin), m_wrapper);
        AuthenticateWithStaticKeys();
    }
    return true;
}

// One body for RSA and EC: the type of the key selects the overloads of Import and Generate, and
// the rest is the same. The steps depend on their order: authentication, secure channel, slot,
// key, and last the key map.
template <typename KeyData>
bool CMDWrapper::FillContainer(uint8_t index, uint32_t operation, const KeyData* key, MD_KOV_DATA* origin,
                               unsigned long originVersion, const char* nobodyLine)
{
    LogEnter("CMDWrapper::CreateContainerKey(%d,0x%.8x,%p,%p,0x%.8lx)\n", index, operation,
             static_cast<const void*>(key), static_cast<void*>(origin), originVersion);
    const auto checkArguments = [&] { CheckKeyArguments(operation, key); };
    return Run("CreateContainerKey", checkArguments, [&] {
        if (!AuthenticatedStatus())
            Refuse(kScardSecurityViolation, "%s", nobodyLine);
        CMDNotify notify(m_card);
        PrepareSecureChannel(&notify);

        const bool imports = operation == MD_KEY_IMPORT;
        const md_key_slot slot = RequireReadySlot(*m_card, index, key->keyReference, imports);
        // The placement keeps references to the notifier and the slot, so both are declared before
        // it and outlive its destructor.
        CKeyPlacement placement(*this, Applet(), notify, index, slot, origin, originVersion);
        const bool isRemapped = imports ? placement.Import(*key) : placement.Generate(*key);
        const uint8_t flags = GetMapFlags(slot, key->isSignatureContainer, isRemapped);
        // Comes last because an import or generation that throws must not leave a map entry
        // announcing a key that was not placed.
        require_ias(m_card->key_map_item_update(index, &slot.info, flags), *m_card);
    });
}

bool CMDWrapper::CreateContainerKey(uint8_t index, uint32_t operation, const MD_RSA_KEY_DATA* key, MD_KOV_DATA* origin,
                                    unsigned long originVersion)
{
    return FillContainer(index, operation, key, origin, originVersion, "### Nobody is authenticated!\n");
}

bool CMDWrapper::CreateContainerKey(uint8_t index, uint32_t operation, const MD_ECC_KEY_DATA* key, MD_KOV_DATA* origin,
                                    unsigned long originVersion)
{
    return FillContainer(index, operation, key, origin, originVersion, "### Nobody authenticated!\n");
}
