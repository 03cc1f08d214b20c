/*
 * Carries out the rule tables of the object classes. AddLayer creates the attributes that a table
 * declares and leaves m_layer at the layer added last, the head of a chain that FindRule follows
 * through base. SetAttribute tests a write in a fixed order, first its shape, then the type, then
 * the right to write, and Store at last tests the value against its form. The first test that
 * fails decides which code is thrown.
 */
#include "pkcs11/objects/write_rules.h"

#include "pkcs11/api/log_frame.h"
#include "pkcs11/objects/attribute_dump.h"
#include "pkcs11/objects/object.h"

#include <cstring>
#include <vector>

namespace {

// Returns only when the length is right, so Store may read the bytes straight after the call.
void RequireLength(bool right, const CK_ATTRIBUTE& attribute)
{
    if (right)
        return;
    LogPrint(LOG_ERROR, "Attribute [ %s ] value inconsistent (%p,%p,0x%.8lx)!\n", GetCkaName(attribute.type),
             static_cast<const void*>(&attribute), attribute.pValue, attribute.ulValueLen);
    throw CP11Exception(CKR_ATTRIBUTE_VALUE_INVALID);
}

bool IsDer(const CK_ATTRIBUTE& attribute, uint64_t level, CK_OBJECT_CLASS objectClass)
{
    // An empty value passes. The parsed tree is freed at once, because only the success of parsing
    // matters.
    if (attribute.ulValueLen == 0 || asn_node_ptr(asn_parse(attribute.pValue, attribute.ulValueLen)))
        return true;
    LogPrint(level, "Attribute [ %s ] invalid DER encoded data (%p,0x%.8lx)!\n", GetCkaName(attribute.type),
             attribute.pValue, attribute.ulValueLen);
    DumpAttributeValue(LOG_DATA, attribute.type, objectClass, attribute.pValue, attribute.ulValueLen);
    return false;
}

/// Takes the bytes as an unsigned number.
bool StoreInteger(CAttribute& target, const CK_ATTRIBUTE& attribute)
{
    // Bytes 12 34 are no complete DER element, since 34 announces 52 bytes that don't follow, so
    // they are kept as 02 02 12 34.
    asn_node_ptr integer(asn_node_new_value_hex("02", attribute.pValue, attribute.ulValueLen, asn_encode_uint));
    if (integer == nullptr)
        return false;
    // Without a buffer asn_encode gives the length, which sizes the vector; the second call writes
    // into it.
    std::vector<uint8_t> der(asn_encode(integer.get()));
    asn_encode(integer.get(), false, der.data());
    return target.SetBinary(der.data(), der.size());
}

} // namespace

void CP11Object::AddLayer(const CP11Layer& layer)
{
    RunLoggingFailure(layer.constructor, [&] {
        for (const CP11AttributeRule& rule : layer) {
            const char* name = rule.name ? rule.name : GetCkaName(rule.type);
            if (rule.form == P11_FORM_BOOL)
                AddBool(rule.type, static_cast<CK_BBOOL>(rule.initial), name);
            else if (rule.form == P11_FORM_ULONG)
                AddULong(rule.type, rule.initial, name);
            else if (rule.form == P11_FORM_STRING)
                AddString(rule.type, nullptr, name);
            else
                AddBytes(rule.type, nullptr, rule.initial, name);
        }
    });
    // Reached only when all attributes were added. Base constructors run first, so the most
    // derived layer is the one that stays.
    m_layer = &layer;
}

const CP11AttributeRule* CP11Object::FindRule(CK_ATTRIBUTE_TYPE type) const
{
    for (const CP11Layer* layer = m_layer; layer != nullptr; layer = layer->base)
        for (const CP11AttributeRule& rule : *layer)
            if (rule.type == type && rule.writers != 0)
                return &rule;
    return nullptr;
}

void CP11Object::SetAttribute(const CK_ATTRIBUTE* attribute, EP11SetMode mode)
{
    // A null pointer and a length of 0 are accepted only together, which is how a value is
    // emptied.
    if (attribute == nullptr || (attribute->pValue == nullptr) != (attribute->ulValueLen == 0) ||
        IsLengthImpossible(attribute->ulValueLen)) {
        // Zeros stand in for a null attribute, so that the log line below has something to print.
        const CK_ATTRIBUTE shown = attribute ? *attribute : CK_ATTRIBUTE{};
        LogPrint(LOG_ERROR, "Attribute [ %s ] value inconsistent (%p,%p,0x%.8lx)!\n",
                 attribute ? GetCkaName(shown.type) : "?", static_cast<const void*>(attribute), shown.pValue,
                 shown.ulValueLen);
        throw CP11Exception(CKR_TEMPLATE_INCONSISTENT);
    }
    const CP11AttributeRule* rule = FindRule(attribute->type);
    CAttribute* target = FindAttribute(attribute->type);
    // An attribute that exists but that nobody may write gets the same answer as an unknown type.
    if (rule == nullptr || target == nullptr) {
        LogPrint(LOG_ERROR, "Unknown or unsupported attribute [ %s ( 0x%.8lx ) ]!\n", GetCkaName(attribute->type),
                 attribute->type);
        throw CP11Exception(CKR_ATTRIBUTE_TYPE_INVALID);
    }
    // An application may still fill in an empty date of this form; once there is one,
    // P11_SET_MODIFY is refused even if the rule lists it. Other modes are not held back.
    const bool frozen = rule->form == P11_FORM_DATE_ONCE && mode == P11_SET_MODIFY && target->GetSize() > 0;
    // Each mode is a bit number. Writers 1, 2, 3 and 7 give 0x8E, and P11_SET_MODIFY asks for bit
    // 6, 0x40, which is not in it.
    if (!(rule->writers & WrittenBy(mode)) || frozen) {
        LogPrint(LOG_ERROR, "Attribute [ %s ] can not be modified!\n", GetCkaName(attribute->type));
        throw CP11Exception(CKR_ATTRIBUTE_READ_ONLY);
    }
    // False comes from a setter that could not store; a value of the wrong form has already left
    // Store as an exception.
    if (!Store(*target, rule->form, *attribute)) {
        LogPrint(LOG_ERROR, "Attribute [ %s ] not enough memory !\n", GetCkaName(attribute->type));
        throw CP11Exception(CKR_HOST_MEMORY);
    }
}

bool CP11Object::Store(CAttribute& target, EP11Form form, const CK_ATTRIBUTE& attribute) const
{
    const void* data = attribute.pValue;
    const CK_ULONG length = attribute.ulValueLen;
    switch (form) {
    case P11_FORM_BOOL:
        // SetAttribute lets a null pointer through when the length is 0, and this test stops it
        // before it is dereferenced.
        RequireLength(length == sizeof(CK_BBOOL), attribute);
        return target.SetByte(*static_cast<const CK_BBOOL*>(data));
    case P11_FORM_ULONG: {
        RequireLength(length == sizeof(CK_ULONG), attribute);
        CK_ULONG value;
        // Copied bytewise, since an application's pointer need not be aligned for a CK_ULONG.
        memcpy(&value, data, sizeof value);
        return target.SetULong(value);
    }
    case P11_FORM_STRING:
        return target.SetString(static_cast<const char*>(data), length);
    case P11_FORM_DATE:
    case P11_FORM_DATE_ONCE:
        RequireLength(length == sizeof(CK_DATE) || length == 0, attribute);
        break;
    case P11_FORM_DER:
        // The object class serves only the dump of a refused value.
        if (!IsDer(attribute, LOG_ERROR, GetULong(CKA_CLASS)))
            throw CP11Exception(CKR_ATTRIBUTE_VALUE_INVALID);
        break;
    case P11_FORM_SERIAL_NUMBER:
        // Only a warning here, because a value that is not DER is still accepted and wrapped.
        if (!IsDer(attribute, LOG_WARNING, GetULong(CKA_CLASS)))
            return StoreInteger(target, attribute);
        break;
    case P11_FORM_MECHANISMS:
        // With types of 8 bytes, 24 bytes are three mechanisms and 20 are refused; an empty list
        // passes.
        if (length % sizeof(CK_MECHANISM_TYPE) != 0) {
            LogPrint(LOG_ERROR, "Attribute [ %s ] value invalid (%p,0x%.8lx)!\n", GetCkaName(attribute.type), data,
                     length);
            throw CP11Exception(CKR_ATTRIBUTE_VALUE_INVALID);
        }
        break;
    case P11_FORM_EMPTY:
        // Also clears what the attribute held before, whereas the next form leaves it untouched.
        return target.SetBinary(nullptr, 0);
    case P11_FORM_IGNORED:
        return true;
    case P11_FORM_BYTES:
        break;
    }
    // The forms that left the switch by break have passed their tests and are kept byte for byte
    // as given.
    return target.SetBinary(data, length);
}
