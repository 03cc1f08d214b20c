/*
 * Adds four attributes to those of CP11Object. The constructor creates them with their first
 * values, and FindRule later judges writes by the same table.
 */
#include "pkcs11/objects/storage_object.h"

namespace {

// Lacks the bit of P11_SET_MODIFY, so C_SetAttributeValue ends in CKR_ATTRIBUTE_READ_ONLY.
constexpr uint32_t kNotModified = WrittenBy(P11_SET_CREATE, P11_SET_COPY, P11_SET_GENERATE, P11_SET_INTERNAL);

constexpr CP11AttributeRule kRules[] = {
    {CKA_TOKEN, P11_FORM_BOOL, CK_FALSE, kNotModified, P11_RULE_SIZE},
    {CKA_PRIVATE, P11_FORM_BOOL, CK_FALSE, kNotModified, P11_RULE_SIZE},
    {CKA_MODIFIABLE, P11_FORM_BOOL, CK_TRUE, kNotModified, P11_RULE_SIZE},
    {CKA_LABEL, P11_FORM_STRING, 0, kWrittenByAll, P11_RULE_SIZE},
};

} // namespace

const CP11Layer CP11StorageObject::kLayer("CP11StorageObject::CP11StorageObject ", &CP11Object::kLayer, kRules);

CP11StorageObject::CP11StorageObject() { AddLayer(kLayer); }
