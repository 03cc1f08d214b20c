/// The values in which the tokens of different cards differ, where they share their code.
#pragma once

#include "pkcs11/api/cryptoki.h"

#include <cstddef>
#include <cstdint>
#include <type_traits>

/// The lines of the log above and below a template, without their line feeds.
struct template_caption
{
    const char* above;
    const char* below;
};

constexpr CK_ATTRIBUTE_TYPE kNoAttribute = ~0UL;

/// Each token class has one, as a constant.
struct token_dialect
{
    // --- the log

    const char* className;
    const char* keyPairEntryClass; // the class that the entry line of GenerateKeyPair names
    CK_ULONG numberMask;           // the bits of handles and lengths that are shown
    const char* dashFailure;       // the failure line with a dash, for CLogFrame::FailsWith
    template_caption secretKeyCaption;
    template_caption privateKeyCaption;
    template_caption changeCaption; // of C_SetAttributeValue

    // --- templates

    CK_RV missingClassCode; // no CKA_CLASS, no CKA_VALUE_LEN, or a pair whose keys differ in CKA_TOKEN
    CK_RV missingTypeCode;  // no CKA_KEY_TYPE, no CKA_CERTIFICATE_TYPE, or a secret key without CKA_VALUE
    size_t maxContainerName;
    /// What only the security officer may have true in a new key, besides CKA_TRUSTED; or kNoAttribute.
    CK_ATTRIBUTE_TYPE officerAttribute;
    /// A private template's CKA_TOKEN counts even when the public template says false.
    bool eitherTemplateMakesTokenPair;

    // --- keys

    /// Added to KEY_OP_SIGN and KEY_OP_DECRYPT when the key is on the card.
    uint64_t cardKeyFlag;
    /// C_DecryptInit asks a token object for its modulus before it looks at its class.
    bool readsModulusFirst;
    /// A PSS mechanism that the key does not list is only worth a warning.
    bool toleratesUnlistedPss;

    /// An argument as the log shows it.
    template <typename T>
    constexpr T toLogged(T value) const
    {
        if constexpr (std::is_same_v<T, CK_ULONG>)
            return value & numberMask;
        else
            return value;
    }
};
