/// The last attributes of a private key. All are stored with it, and there is no proof of its origin.
#include "pkcs11/objects/key_object.h"

namespace {

constexpr CP11AttributeRule kRules[] = {
    {CKA_ALWAYS_AUTHENTICATE, P11_FORM_BOOL, CK_FALSE, kMade},
    {CKA_UNWRAP_TEMPLATE, P11_FORM_EMPTY, 0, kWrittenByAll},
};

} // namespace

const CP11Layer CP11PrivateKey::kLayer("CP11PrivateKey::CP11PrivateKey ", &kCommonLayer, kRules);
