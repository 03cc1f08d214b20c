/// How the content of the two files of a certificate store is read and made. Failures are logged.
#pragma once

#include "common/bytes/byte_block.h"
#include "crypto/certificates/cert_attribute_store.h"
#include "token/require.h"

#include <vector>

template <typename Owner>
struct store_codec
{
    using store = typename Owner::element_type;

    const char* functions; // how their names begin
    int (*init)(const void* data, uint64_t length, store** result);
    int (*build)(const store* source, uint8_t* output, uint64_t* size);

    /// Null for content that is no such store; no content is an empty one.
    [[nodiscard]] Owner Parse(CByteRun content) const
    {
        store* result = nullptr;
        const int status = init(content.size > 0 ? content.data : nullptr, content.size, &result);
        Owner parsed(result);
        if (status == 0)
            return parsed;
        LogPrint(LOG_ERROR, "%s_init function call failed.\n", functions);
        return nullptr;
    }

    /// The empty store that stands for a damaged file.
    [[nodiscard]] Owner ReplaceDamaged(const char* directory, const char* name) const
    {
        LogPrint(LOG_ERROR, "File (%s/%s) is damaged and counts as empty.\n", directory, name);
        Owner empty = Parse({nullptr, 0});
        Require(empty != nullptr, CKR_HOST_MEMORY);
        return empty;
    }

    /// Throws CKR_GENERAL_ERROR when it fails.
    [[nodiscard]] std::vector<uint8_t> Encode(const store& source) const
    {
        uint64_t size = 0;
        const bool isSized = build(&source, nullptr, &size) == 0;
        std::vector<uint8_t> content(size);
        Require(isSized && (size == 0 || build(&source, content.data(), &size) == 0), CKR_GENERAL_ERROR,
                "%s_build function call failed.\n", functions);
        return content;
    }
};

inline constexpr store_codec<asn_msroots_store_ptr> kCertificatesCodec = {"asn_msroots_store", asn_msroots_store_init,
                                                                          asn_msroots_store_build};
inline constexpr store_codec<asn_msroots_attribute_store_ptr> kAttributesCodec = {
    "asn_msroots_attribute_store", asn_msroots_attribute_store_init, asn_msroots_attribute_store_build};
