/// Deciphering with the RSA key of a container.
#include "common/log/log.h"
#include "md/card_wrapper.h"
#include "md/containers/key_slot.h"
#include "md/operations/card_algorithms.h"
#include "md/refusal.h"

namespace {

void CheckDecryptArguments(const char* mechanism, const void* data, uint64_t length, const uint64_t* outputLength)
{
    if (mechanism == nullptr || data == nullptr || length == 0 || outputLength == nullptr)
        Refuse(kScardInvalidParameter, "Invalid parameter [pMechanism=%p,pbData=%p,cbData=0x%.8lx,pulOutput=%p)].\n",
               static_cast<const void*>(mechanism), data, length, static_cast<const void*>(outputLength));
}

void RequireOfKey(bool isSuitable, const char* property, uint8_t index)
{
    if (isSuitable)
        return;
    LogPrint(LOG_ERROR, "Invalid key %s!\n", property);
    Refuse(kScardInvalidParameter, "Invalid parameter [bContainerIndex=0x%.8lx].\n", uint64_t{index});
}

/// Of a key that deciphers.
uint64_t ReadModulusLength(c_ias_applet& applet, const md_key_slot& slot, uint8_t index)
{
    RequireOfKey(slot.IsRsa(), "type", index);
    const s_ias_key_kind kind = slot.ReadKeyKind(applet, index);
    RequireOfKey(kind.get_family() == kKeyKindRsa, "type", index);
    RequireOfKey(slot.Allows(kKeyMayDecipher), "usage", index);
    return kind.get_bytes();
}

} // namespace

bool CMDWrapper::DecryptData(uint8_t index, const char* mechanism, const void* data, uint64_t length, void* output,
                             uint64_t* outputLength, uint64_t capacity)
{
    LogEnter("CMDWrapper::DecryptData(0x%.8lx,%p,%p,0x%.8lx,%p,%p,0x%.8lx)\n", uint64_t{index},
             static_cast<const void*>(mechanism), data, length, output, static_cast<void*>(outputLength), capacity);
    const auto checkArguments = [&] { CheckDecryptArguments(mechanism, data, length, outputLength); };
    return Run(__func__, checkArguments, [&] {
        const md_key_slot slot = RequireContainerSlot(*m_card, index, RefreshesKeyMap());
        const uint64_t modulusLength = ReadModulusLength(Applet(), slot, index);
        if (length < modulusLength)
            Refuse(kScardInsufficientBuffer, "Invalid parameter [cbData=0x%.8lx].\n", length);
        const uint8_t identifier = RequireDecryptionAlgorithm(mechanism);
        if (output == nullptr || capacity < modulusLength) {
            *outputLength = modulusLength;
            require_ias(output == nullptr, kScardInvalidParameter);
            return;
        }
        if (!AuthenticatedStatus())
            Refuse(kScardSecurityViolation, "### Nobody is authenticated!\n");
        PrepareSecureChannel(nullptr);

        c_ias_crt_ct ct;
        require_ias(ct.set_byte(kCrtAlgorithm, identifier) && ct.set_byte(kCrtKeyReference, slot.reference),
                    kErrorNotFound);
        require_ias(Applet().mse_set(ct), Applet());
        const bool deciphered = Applet().pso_decipher_rsa(data, length, output, outputLength, capacity);
        require_ias(deciphered || Applet().get_last_error() != kNteBadData, kScardInvalidParameter);
        require_ias(deciphered, Applet());
    });
}
