/*
 * Compares an object's attributes with wanted values and writes them to the log. The matching
 * methods all end in MatchValue, which decides by size and bytes and, if logging is on, explains a
 * mismatch; a list is given up at its first mismatch. They differ over an attribute that the
 * object lacks: for a list it is a mismatch, for a single attribute GetHeld throws. The dump walks
 * the attribute store and picks the format of each value by its kind.
 */
#include "pkcs11/api/log_frame.h"
#include "pkcs11/objects/attribute_dump.h"
#include "pkcs11/objects/object.h"
#include "pkcs11/objects/template.h"

#include <cstring>

// Turns a null pointer or an unknown type into an exception, so that the caller gets a reference
// it need not check. It refers to the object's own attribute, not to a copy.
const CAttribute& CP11Object::GetHeld(const CK_ATTRIBUTE* attribute) const
{
    if (attribute == nullptr) {
        LogPrint(LOG_ERROR, "Attribute is NULL!\n");
        throw CP11Exception(CKR_TEMPLATE_INCONSISTENT);
    }
    const CAttribute* held = FindAttribute(attribute->type);
    if (held == nullptr) {
        LogPrint(LOG_ERROR, "Attribute [ %s ] not exists!\n", GetCkaName(attribute->type));
        throw CP11Exception(CKR_ATTRIBUTE_TYPE_INVALID);
    }
    return *held;
}

bool CP11Object::MatchValue(const CAttribute* held, CK_ATTRIBUTE_TYPE type, const void* data, CK_ULONG size) const
{
    if (held != nullptr && HasValue(*held, data, size))
        return true;
    if (!IsLogging()) // this is where searches spend their time
        return false;
    if (held == nullptr) {
        LogPrint(LOG_WARNING, "Attribute [ %s ] not exists!\n", GetCkaName(type));
        return false;
    }
    const CK_OBJECT_CLASS objectClass = GetULong(CKA_CLASS);
    LogPrint(LOG_WARNING, "Attribute [ %s ] has different value!\n", GetCkaName(type));
    LogPrint(LOG_DEBUG, "Attribute( %d ) :\n", static_cast<int>(held->GetSize()));
    DumpAttributeValue(LOG_DEBUG, type, objectClass, held->GetValue(), held->GetSize());
    LogPrint(LOG_DEBUG, "Value    ( %d ) :\n", static_cast<int>(size));
    // A length such as CK_UNAVAILABLE_INFORMATION has no bytes behind it, so dumping would read
    // far past the caller's data. The comparison above is not at risk, since HasValue compares
    // sizes first.
    if (!IsLengthImpossible(size))
        DumpAttributeValue(LOG_DEBUG, type, objectClass, data, size);
    return false;
}

bool CP11Object::MatchTemplate(const CP11Template* attributes) const
{
    // No template sets no conditions, so every object matches, as with a template that has no
    // attributes.
    if (attributes == nullptr)
        return true;
    for (const CAttribute* wanted : attributes->GetAttributes())
        if (!MatchValue(FindAttribute(wanted->GetId()), wanted->GetId(), wanted->GetValue(), wanted->GetSize()))
            return false;
    return true;
}

bool CP11Object::MatchAttribute(const CK_ATTRIBUTE* attribute) const
{
    return MatchValue(&GetHeld(attribute), attribute->type, attribute->pValue, attribute->ulValueLen);
}

bool CP11Object::MatchAttributes(const CK_ATTRIBUTE* attributes, CK_ULONG count) const
{
    // Pointer and count must agree: null with 0 is an empty template, while null with 3, or an
    // array with 0, matches nothing.
    if ((attributes == nullptr) != (count == 0)) {
        LogPrint(LOG_ERROR, "Template inconsistent (%p,0x%.8lx)!\n", static_cast<const void*>(attributes), count);
        return false;
    }
    // Only a warning: the loop below then makes no pass and the result is true, in line with
    // C_FindObjectsInit, where an empty template finds all objects.
    if (count == 0)
        LogPrint(LOG_WARNING, "Template is empty!\n");
    for (const CK_ATTRIBUTE* wanted = attributes; wanted != attributes + count; ++wanted)
        if (!MatchValue(FindAttribute(wanted->type), wanted->type, wanted->pValue, wanted->ulValueLen))
            return false;
    return true;
}

void CP11Object::DumpAttributes() const
{
    if (!IsLogging(LOG_DEBUG))
        return;
    for (const CAttribute* attribute : m_attributes) {
        LogPrint(LOG_DEBUG, "Attribute [ %s (0x%.8lx) ]\n", attribute->GetName(), attribute->GetId());
        // Lives until the end of this pass, so it covers the value but not the next attribute's
        // name.
        CLogIndent indent;
        DumpValue(*attribute);
    }
}

void CP11Object::DumpValue(const CAttribute& attribute) const
{
    const CK_ULONG number = attribute.GetULong();
    const EP11Kind kind = GetCkaValueKind(attribute.GetId());
    if (kind == P11_KIND_CLASS)
        LogPrint(LOG_DEBUG, "%s\n", GetCkoName(number));
    else if (kind == P11_KIND_KEY_TYPE)
        LogPrint(LOG_DEBUG, "%s\n", GetCkkName(number));
    else if (kind == P11_KIND_CERT_TYPE)
        LogPrint(LOG_DEBUG, "%s\n", GetCkcName(number));
    else if (kind == P11_KIND_MECHANISM)
        LogPrint(LOG_DEBUG, "%s\n", GetCkmName(number));
    else if (IsNumberKind(kind))
        LogPrint(LOG_DEBUG, "0x%.8x ( %d )\n", static_cast<uint32_t>(number), static_cast<int32_t>(number));
    else if (kind == P11_KIND_BOOL)
        LogPrint(LOG_DEBUG, "%s\n", TrueFalseCapitals(attribute.GetByte()));
    else if (kind == P11_KIND_STRING)
        LogPrint(LOG_DEBUG, "%s\n", attribute.GetString() ? attribute.GetString() : "");
    else if (kind == P11_KIND_MECH_ARRAY)
        for (CK_ULONG i = 0; i + sizeof number <= attribute.GetSize(); i += sizeof number) {
            // Copied out because the stored bytes need not be aligned for a CK_MECHANISM_TYPE. The
            // loop condition leaves out an incomplete entry at the end: with entries of 8 bytes, a
            // value of 20 bytes yields two and the last 4 are ignored.
            CK_MECHANISM_TYPE mechanism;
            memcpy(&mechanism, attribute.GetValue() + i, sizeof mechanism);
            LogPrint(LOG_DEBUG, "%s ( 0x%.8lx )\n", GetCkmName(mechanism), mechanism);
        }
    else
        DumpAttributeValue(LOG_DEBUG, attribute.GetId(), GetULong(CKA_CLASS), attribute.GetValue(),
                           attribute.GetSize());
}
