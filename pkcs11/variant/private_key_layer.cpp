/// The last attributes of a private key. The card knows whether the key needs its own PIN, and can prove its origin.
#include "pkcs11/objects/key_object.h"

namespace {

constexpr CP11AttributeRule kRules[] = {
    {CKA_ALWAYS_AUTHENTICATE, P11_FORM_BOOL, CK_FALSE, kMade, P11_RULE_ON_CARD},
    {CKA_UNWRAP_TEMPLATE, P11_FORM_EMPTY, 0, kWrittenByAll},
    {CKA_PRIVATE_KEY_ORIGIN_VERIFY_DATA, P11_FORM_BYTES, 0, WrittenBy(P11_SET_INTERNAL), 0,
     "CKA_PRIVATE_KEY_ORIGIN_VERIFY_DATA"},
};

} // namespace

const CP11Layer CP11PrivateKey::kLayer("CP11PrivateKey::CP11PrivateKey ", &kCommonLayer, kRules);
