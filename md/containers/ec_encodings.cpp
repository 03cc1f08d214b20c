/// EC points and curves in the DER forms of CKA_EC_POINT and CKA_EC_PARAMS.
#include "common/log/log.h"
#include "common/tlv/ber_codec.h"
#include "crypto/asn/asn_node.h"
#include "md/card_wrapper.h"

namespace {

constexpr uint8_t kOctetString = 0x04;
constexpr uint8_t kObjectIdentifier = 0x06;

/// The frame of an operation that has no wrapper to keep its error.
template <typename Steps>
bool Convert(const char* name, const Steps& steps)
{
    // The steps throw, and this turns the exception into a code. The code goes to the log only;
    // the caller learns just that the conversion failed.
    const unsigned long error = get_error_of(steps);
    if (error != 0)
        LogPrint(LOG_ERROR, "CMDWrapper::%s (0x%.8lx).\n", name, error);
    LogLeave("CMDWrapper::%s() [ %s ]\n", name, TrueFalse(error == 0));
    return error == 0;
}

// Puts the tag and the length in front of the content. A point of 65 bytes becomes 67: 04, 41 and
// the point.
void Encode(uint8_t tag, const void* content, uint64_t length, CBuffer& der)
{
    const asn_node_ptr node(asn_node_new(0, 0, tag, content, length));
    // The first call has no buffer and only measures. The second writes into the buffer of that
    // size and must come to the same number, or the result is refused.
    const int size = asn_encode(node.get());
    require_ias(size > 0 && der.Alloc(size) != nullptr && asn_encode(node.get(), false, der.GetData()) == size,
                kScardUnexpected);
}

} // namespace

bool CMDWrapper::ConstructEccPublicKey(const void* point, uint64_t length, CBuffer* der)
{
    LogEnter("CMDWrapper::ConstructEccPublicKey(%p,0x%.8lx,%p)\n", point, length, static_cast<void*>(der));
    return Convert(__func__, [&] {
        // The arguments are checked inside the steps, so that a null or an empty point is logged
        // and returned as false like other failures.
        require_ias(point != nullptr && length > 0 && der != nullptr, kScardInvalidParameter);
        Encode(kOctetString, point, length, *der);
    });
}

bool CMDWrapper::ParseEccPublicKey(const void* der, uint64_t length, CBuffer* point)
{
    LogEnter("CMDWrapper::ParseEccPublicKey(%p,0x%.8lx,%p)\n", der, length, static_cast<void*>(point));
    return Convert("ConstructEccPublicKey", [&] { // the log has one name for both directions
        require_ias(der != nullptr && length > 0 && point != nullptr, kScardInvalidParameter);
        const asn_node_ptr node(asn_parse(der, length));
        // Something other than an octet string is refused, and so is an empty one, so a success
        // gives at least one byte.
        require_ias(asn_node_is(node.get(), 0, 0, kOctetString) && node->length > 0 &&
                        point->Set(node->content, node->length, true),
                    kScardUnexpected);
    });
}

bool CMDWrapper::ConstructEccParam(const char* oid, CBuffer* der)
{
    LogEnter("CMDWrapper::ConstructEccParam(%p,%p)\n", static_cast<const void*>(oid), static_cast<void*>(der));
    return Convert(__func__, [&] {
        require_ias(oid != nullptr && der != nullptr, kScardInvalidParameter);
        // The call without a buffer returns the length, which becomes the size of the vector; 0
        // means that the text can't be encoded. The call below fills it. For "1.2.840.10045.3.1.7"
        // that is 8 bytes, and Encode puts 06 08 in front.
        std::vector<uint8_t> content(EncodeBerOid(oid, strlen(oid), nullptr));
        require_ias(!content.empty(), kScardUnexpected);
        EncodeBerOid(oid, strlen(oid), content.data());
        Encode(kObjectIdentifier, content.data(), content.size(), *der);
    });
}
