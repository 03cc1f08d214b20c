/*
 * Describes certificates as two layers of attribute rules, the X.509 layer resting on the general
 * one and that on the storage object's. Each constructor adds its layer and then fixes the class
 * or the certificate type. Validate runs the other way, from the most derived class to its base,
 * so the most specific check fails first.
 */
#include "pkcs11/objects/certificate_object.h"

namespace {

constexpr CP11AttributeRule kRules[] = {
    {CKA_CERTIFICATE_TYPE, P11_FORM_ULONG, CK_UNAVAILABLE_INFORMATION, kCreated, P11_RULE_SIZE},
    {CKA_TRUSTED, P11_FORM_BOOL, CK_FALSE, kWrittenByAll, P11_RULE_SIZE},
    {CKA_CERTIFICATE_CATEGORY, P11_FORM_ULONG, 0, kCreated, P11_RULE_SIZE},
    {CKA_CHECK_VALUE, P11_FORM_BYTES, 0, kWrittenByAll, P11_RULE_SIZE},
    {CKA_START_DATE, P11_FORM_DATE, 0, kWrittenByAll, P11_RULE_SIZE},
    {CKA_END_DATE, P11_FORM_DATE, 0, kWrittenByAll, P11_RULE_SIZE},
};

// CKA_VALUE alone is marked P11_RULE_ON_CARD here, which IsOnCard reports. The last two rules lack
// P11_RULE_SIZE, so GetSize leaves them out.
constexpr CP11AttributeRule kX509Rules[] = {
    {CKA_ID, P11_FORM_BYTES, 0, kWrittenByAll, P11_RULE_SIZE},
    {CKA_SUBJECT, P11_FORM_DER, 0, kCreated, P11_RULE_SIZE},
    {CKA_ISSUER, P11_FORM_DER, 0, kCreated, P11_RULE_SIZE},
    {CKA_SERIAL_NUMBER, P11_FORM_SERIAL_NUMBER, 0, kCreated, P11_RULE_SIZE},
    {CKA_VALUE, P11_FORM_DER, 0, kCreated, P11_RULE_SIZE | P11_RULE_ON_CARD},
    {CKA_HASH_OF_SUBJECT_PUBLIC_KEY, P11_FORM_BYTES, 0, kWrittenByAll, P11_RULE_SIZE},
    {CKA_HASH_OF_ISSUER_PUBLIC_KEY, P11_FORM_BYTES, 0, kWrittenByAll, P11_RULE_SIZE},
    {CKA_JAVA_MIDP_SECURITY_DOMAIN, P11_FORM_ULONG, 0, kWrittenByAll},
    {CKA_URL, P11_FORM_STRING, 0, kWrittenByAll},
};

} // namespace

const CP11Layer CP11Certificate::kLayer("CP11Certificate::CP11Certificate ", &CP11StorageObject::kLayer, kRules);
const CP11Layer CP11X509Certificate::kLayer("CP11X509Certificate::CP11X509Certificate ", &CP11Certificate::kLayer,
                                            kX509Rules, true);

CP11Certificate::CP11Certificate()
{
    AddLayer(kLayer);
    // The qualified call goes past CP11Object::SetULong and so past SetAttribute with its mode.
    CP11Base::SetULong(CKA_CLASS, CKO_CERTIFICATE);
}

void CP11Certificate::Validate(EP11SetMode mode)
{
    RequireValid(GetULong(CKA_CLASS) == CKO_CERTIFICATE, CKA_CLASS, CKR_ATTRIBUTE_VALUE_INVALID);
    // The default marks a type that nobody has set, so a plain CP11Certificate fails until it gets
    // one.
    RequireValid(GetULong(CKA_CERTIFICATE_TYPE) != CK_UNAVAILABLE_INFORMATION, CKA_CERTIFICATE_TYPE);
    // The default 0 passes, so a certificate may leave its category out.
    RequireValid(GetULong(CKA_CERTIFICATE_CATEGORY) <= 3, CKA_CERTIFICATE_CATEGORY);
    CP11StorageObject::Validate(mode);
}

CP11X509Certificate::CP11X509Certificate()
{
    AddLayer(kLayer);
    CP11Base::SetULong(CKA_CERTIFICATE_TYPE, CKC_X_509);
}

void CP11X509Certificate::Validate(EP11SetMode mode)
{
    RequireValid(GetULong(CKA_CERTIFICATE_TYPE) == CKC_X_509, CKA_CERTIFICATE_TYPE);
    RequireValue(CKA_VALUE);
    RequireValid(GetULong(CKA_JAVA_MIDP_SECURITY_DOMAIN) <= 3, CKA_JAVA_MIDP_SECURITY_DOMAIN);
    CP11Certificate::Validate(mode);
}
