/// The two kinds of entries in the container list, and what each is called on the card.
#pragma once

#include "base/cardlib/cardlib.h"
#include "common/log/log.h"
#include "pkcs11/objects/container.h"

namespace eid {

// The bits of a key's flags on the card.
constexpr uint8_t kKeyMaySign = 0x01;
constexpr uint8_t kKeyMayDecrypt = 0x02;

struct container_kind
{
    CK_ULONG type;
    const char* name;
    const char* shortName;
    uint8_t keyNumber;
    uint32_t keySpec;          // names the certificate's file
    unsigned long setsKeyBits; // the change of a map record that copies `keyBits`
    uint16_t container_map_record::*keyBits;
    BKMD_KEY_INFO BKMD_CONTAINER_INFO::*key;
    CCardBuffer BKMD_CONTAINER_INFO::*certificate;
};

inline constexpr container_kind kExchangeKind = {CKCT_EXCHANGE,
                                                 "CKCT_EXCHANGE",
                                                 "EXCHANGE",
                                                 BK_MD_KEY_NUMBER_EXCHANGE,
                                                 BK_MD_KEY_SPEC_EXCHANGE,
                                                 BK_MD_CMAP_SET_EXCHANGE_SIZE,
                                                 &container_map_record::exchangeKeyBits,
                                                 &BKMD_CONTAINER_INFO::exchangeKey,
                                                 &BKMD_CONTAINER_INFO::exchangeCertificate};
inline constexpr container_kind kSignatureKind = {CKCT_SIGNATURE,
                                                  "CKCT_SIGNATURE",
                                                  "SIGNATURE",
                                                  BK_MD_KEY_NUMBER_SIGNATURE,
                                                  BK_MD_KEY_SPEC_SIGNATURE,
                                                  BK_MD_CMAP_SET_SIGNATURE_SIZE,
                                                  &container_map_record::signatureKeyBits,
                                                  &BKMD_CONTAINER_INFO::signatureKey,
                                                  &BKMD_CONTAINER_INFO::signatureCertificate};

constexpr const container_kind& GetKind(CK_ULONG type)
{
    return type == CKCT_SIGNATURE ? kSignatureKind : kExchangeKind;
}

constexpr const container_kind& GetSiblingKind(CK_ULONG type)
{
    return type == CKCT_SIGNATURE ? kExchangeKind : kSignatureKind;
}

inline void LogContainerType(CK_ULONG type, const char* name)
{
    LogPrint(LOG_INFO, "Container type : 0x%.8x ( %s )\n", static_cast<uint32_t>(type), name);
}

inline void LogContainerType(CK_ULONG type) { LogContainerType(type, GetKind(type).name); }

} // namespace eid
