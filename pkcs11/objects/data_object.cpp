#include "pkcs11/objects/data_object.h"

namespace {

constexpr CP11AttributeRule kRules[] = {
    {CKA_APPLICATION, P11_FORM_STRING, 0, kWrittenByAll, P11_RULE_SIZE},
    // Where the type's kind is a number, as in the newer modules, it is stored as 0 and eight zero bytes come back.
    {CKA_OBJECT_ID, P11_FORM_DER, 0, kWrittenByAll, P11_RULE_SIZE},
    {CKA_VALUE, P11_FORM_BYTES, 0, kWrittenByAll, P11_RULE_SIZE},
};

} // namespace

const CP11Layer CP11DataObject::kLayer("CP11DataObject::CP11DataObject ", &CP11StorageObject::kLayer, kRules, true);

CP11DataObject::CP11DataObject()
{
    AddLayer(kLayer);
    CP11Base::SetULong(CKA_CLASS, CKO_DATA);
}

void CP11DataObject::Validate(EP11SetMode mode)
{
    RequireValid(GetULong(CKA_CLASS) == CKO_DATA, CKA_CLASS, CKR_ATTRIBUTE_VALUE_INVALID);
    CP11StorageObject::Validate(mode);
}
