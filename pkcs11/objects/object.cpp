/*
 * The common base of the objects: it stores attributes under layered rules, checks them and gives
 * them out to the application. The typed setters all end in the virtual SetAttribute, so what a
 * derived class does there applies to them too. RequireValid and RequireValue are the tools for
 * the Validate chain; they log the attribute and throw. Reading goes through IsSensitive before
 * any byte or length is handed over.
 */
#include "pkcs11/objects/object.h"

#include "pkcs11/api/log_frame.h"
#include "pkcs11/objects/attribute_dump.h"

#include <cstring>

namespace {

// The class has no usable default, and Validate refuses an object until a derived constructor has
// set it. The other three are not counted by GetSize.
constexpr CP11AttributeRule kRules[] = {
    {CKA_CLASS, P11_FORM_ULONG, CK_UNAVAILABLE_INFORMATION, WrittenBy(P11_SET_CREATE, P11_SET_COPY, P11_SET_GENERATE),
     P11_RULE_SIZE},
    {CKA_HIDDEN, P11_FORM_BOOL, CK_FALSE, kWrittenByAll, 0, "CKA_HIDDEN"},
    {CKA_USER_ID, P11_FORM_BYTES, 0, kWrittenByAll, 0, "CKA_USER_ID"},
    {CKA_USER_FLAGS, P11_FORM_ULONG, 0, kWrittenByAll, 0, "CKA_USER_FLAGS"},
};

} // namespace

const CP11Layer CP11Object::kLayer("CP11Object::CP11Object()", nullptr, kRules);

CP11Object::CP11Object() { AddLayer(kLayer); }

// The result is true whenever the call returns; a refusal by SetAttribute arrives as an exception.
bool CP11Object::SetBool(CK_ATTRIBUTE_TYPE type, CK_BBOOL value)
{
    const CK_ATTRIBUTE attribute = {type, &value, sizeof value};
    SetAttribute(&attribute, P11_SET_CREATE);
    return true;
}

bool CP11Object::SetULong(CK_ATTRIBUTE_TYPE type, CK_ULONG value)
{
    const CK_ATTRIBUTE attribute = {type, &value, sizeof value};
    SetAttribute(&attribute, P11_SET_CREATE);
    return true;
}

bool CP11Object::SetString(CK_ATTRIBUTE_TYPE type, const char* text, int64_t length)
{
    // Null text becomes the empty value, and this must come before strlen. A negative length means
    // text that ends with a zero: "abc" with -1 is stored as 3 bytes.
    if (text == nullptr)
        length = 0;
    return SetBytes(type, text, length < 0 ? strlen(text) : length);
}

bool CP11Object::SetBytes(CK_ATTRIBUTE_TYPE type, const void* data, CK_ULONG length)
{
    // An empty run is the empty value, wherever it points.
    const CK_ATTRIBUTE attribute = {type, length > 0 ? const_cast<void*>(data) : nullptr, length};
    SetAttribute(&attribute, P11_SET_CREATE);
    return true;
}

void CP11Object::Validate(EP11SetMode) { RequireValid(GetULong(CKA_CLASS) != CK_UNAVAILABLE_INFORMATION, CKA_CLASS); }

void CP11Object::RequireValid(bool valid, CK_ATTRIBUTE_TYPE type, CK_RV code) const
{
    if (valid)
        return;
    LogPrint(LOG_ERROR, "Attribute [ %s ] value invalid !\n", GetCkaName(type));
    CLogIndent indent;
    CK_ULONG size = 0;
    const void* value = GetBytes(type, &size);
    // The class goes along so that a secret is logged by its length only.
    DumpAttributeValue(LOG_DATA, type, GetULong(CKA_CLASS), value, size);
    throw CP11Exception(code);
}

void CP11Object::RequireValue(CK_ATTRIBUTE_TYPE type, bool present) const
{
    CK_ULONG size = 0;
    GetBytes(type, &size);
    // With present false the check is reversed and the value must be empty, as for the material of
    // an EC key about to be generated.
    if ((size > 0) == present)
        return;
    LogPrint(LOG_ERROR, "Attribute [ %s ] value %sNULL !\n", GetCkaName(type), present ? "" : "NOT ");
    throw CP11Exception(CKR_TEMPLATE_INCONSISTENT);
}

CK_ULONG CP11Object::GetSize() const
{
    CK_ULONG total = 0;
    // Goes from the most derived layer down to this class. A type marked P11_RULE_SIZE in two
    // layers would be counted twice, and an attribute the object lacks adds 0.
    for (const CP11Layer* layer = m_layer; layer != nullptr; layer = layer->base)
        for (const CP11AttributeRule& rule : *layer) {
            const CAttribute* attribute = rule.flags & P11_RULE_SIZE ? FindAttribute(rule.type) : nullptr;
            total += attribute ? attribute->GetSize() : 0;
        }
    return total;
}

bool CP11Object::IsSensitive(CK_ATTRIBUTE_TYPE type) const
{
    const CK_OBJECT_CLASS objectClass = GetULong(CKA_CLASS);
    if (!IsSecretAttribute(type, objectClass))
        return false;
    const bool sensitive = GetBool(CKA_SENSITIVE);
    // The parts of an RSA private key can be read only when CKA_SENSITIVE is false and
    // CKA_EXTRACTABLE is true.
    if (type != CKA_VALUE)
        return sensitive || !GetBool(CKA_EXTRACTABLE);
    // The class matters because the test above is meant for the log too: the value of a data
    // object is hidden there, yet an application may read it.
    return sensitive &&
           (objectClass == CKO_SECRET_KEY || (objectClass == CKO_PRIVATE_KEY && GetULong(CKA_KEY_TYPE) == CKK_EC));
}

bool CP11Object::IsOnCard(CK_ATTRIBUTE_TYPE type) const
{
    const CP11AttributeRule* rule = FindRule(type);
    return rule && (rule->flags & P11_RULE_ON_CARD);
}

void CP11Object::GetAttributeValue(CK_ATTRIBUTE* attribute) const
{
    const CAttribute& held = GetHeld(attribute);
    if (IsSensitive(attribute->type)) {
        LogPrint(LOG_ERROR, "Attribute [ %s ] sensitive!\n", GetCkaName(attribute->type));
        throw CP11Exception(CKR_ATTRIBUTE_SENSITIVE);
    }
    // The caller's room has to be saved before the real size overwrites it. A null pValue asks for
    // the size only.
    const CK_ULONG room = attribute->ulValueLen;
    attribute->ulValueLen = held.GetSize();
    if (attribute->pValue == nullptr)
        return;
    // For a value of 20 bytes and room for 16, nothing is copied, the length becomes
    // CK_UNAVAILABLE_INFORMATION and CKR_BUFFER_TOO_SMALL is thrown.
    if (room < held.GetSize()) {
        attribute->ulValueLen = CK_UNAVAILABLE_INFORMATION;
        LogPrint(LOG_ERROR, "Attribute [ %s ] small buffer ( 0x%.8lx / 0x%.8lx )!\n", GetCkaName(attribute->type), room,
                 held.GetSize());
        throw CP11Exception(CKR_BUFFER_TOO_SMALL);
    }
    // An empty value may have no address, and memcpy must not get a null pointer even for zero
    // bytes.
    if (held.GetSize() > 0)
        memcpy(attribute->pValue, held.GetValue(), held.GetSize());
}
