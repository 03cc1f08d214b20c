/*
 * Turns CK_ATTRIBUTE lists and ASN.1 SETs into typed attributes and back. Lists with values pass
 * CheckAttributes before anything is built; then MakeAttribute and Fill pick the storage by the
 * kind that GetCkaValueKind reports. Decode builds its attributes with the same MakeAttribute, so
 * both sources end in the same typed form. The attributes lie in the list inherited from CP11Base,
 * and a list that can't take one more raises CKR_HOST_MEMORY.
 */
#include "pkcs11/objects/template.h"

#include "pkcs11/api/log_frame.h"
#include "pkcs11/objects/attribute_codec.h"

#include <cstring>
#include <vector>

namespace {

/// The value behind an attribute's pointer, when it has the size of T.
template <typename T>
T ReadValue(const CK_ATTRIBUTE* attribute, bool* found = nullptr)
{
    // Stays 0 when the value is absent or has another size, so callers never see uninitialized
    // bytes. Copying with memcpy spares the source from having to be aligned for T.
    T value = 0;
    const bool fits = attribute && attribute->pValue && attribute->ulValueLen == sizeof value;
    if (fits)
        memcpy(&value, attribute->pValue, sizeof value);
    // Lets a caller tell a stored 0 from the 0 that stands for no usable value.
    if (found != nullptr)
        *found = fits;
    return value;
}

/// The list must have as many elements as it says, and each the length that belongs to its type.
void CheckAttributes(const CK_ATTRIBUTE* attributes, CK_ULONG count)
{
    // Null with 0 elements passes, and the loop below then has nothing to visit.
    if ((attributes == nullptr) != (count == 0)) {
        LogPrint(LOG_ERROR, "Template invalid (%p,0x%.8lx) !\n", static_cast<const void*>(attributes), count);
        throw CP11Exception(CKR_ARGUMENTS_BAD);
    }
    for (const CK_ATTRIBUTE* attribute = attributes; attribute != attributes + count; ++attribute) {
        const EP11Kind kind = GetCkaValueKind(attribute->type);
        // 0 means that the kind has no fixed size, as with strings and binary values; for these
        // only the length itself is tested. Where CK_ULONG has 8 bytes, a number given in 4 is
        // refused.
        const CK_ULONG size = IsNumberKind(kind) ? sizeof(CK_ULONG) : kind == P11_KIND_BOOL ? sizeof(CK_BBOOL) : 0;
        if (IsLengthImpossible(attribute->ulValueLen) ||
            (size > 0 && (attribute->pValue == nullptr || attribute->ulValueLen != size))) {
            LogPrint(LOG_ERROR, "Attribute [ %s ] value inconsistent (%p,0x%.8lx)!\n", GetCkaName(attribute->type),
                     attribute->pValue, attribute->ulValueLen);
            throw CP11Exception(CKR_TEMPLATE_INCONSISTENT);
        }
    }
}

/// Gives an attribute the type, value and name of a source whose length is right.
void Fill(CAttribute& attribute, const CK_ATTRIBUTE& source)
{
    const EP11Kind kind = GetCkaValueKind(source.type);
    // An empty value is passed on as null, whatever pointer came with it.
    const void* data = source.ulValueLen > 0 ? source.pValue : nullptr;
    bool stored = false;
    if (IsNumberKind(kind))
        stored = attribute.SetULong(ReadValue<CK_ULONG>(&source));
    else if (kind == P11_KIND_BOOL)
        stored = attribute.SetByte(ReadValue<CK_BBOOL>(&source));
    else if (kind == P11_KIND_STRING)
        stored = attribute.SetString(static_cast<const char*>(data), source.ulValueLen);
    else
        stored = attribute.SetBinary(data, source.ulValueLen);
    attribute.SetId(source.type);
    // An attribute that was just filled counts as unmodified, even when Merge has replaced an
    // older value.
    attribute.SetModified(false);
    // The setters' results are collected and tested once here, so a refused value and a refused
    // name raise the same code.
    if (!stored || !attribute.SetName(GetCkaName(source.type)))
        throw CP11Exception(CKR_HOST_MEMORY);
}

std::unique_ptr<CAttribute> MakeAttribute(const CK_ATTRIBUTE& source)
{
    auto attribute = std::make_unique<CAttribute>();
    Fill(*attribute, source);
    return attribute;
}

} // namespace

void CP11Template::Append(std::unique_ptr<CAttribute> attribute)
{
    if (!m_attributes.Append(std::move(attribute)))
        throw CP11Exception(CKR_HOST_MEMORY);
}

void CP11Template::Copy(const CK_ATTRIBUTE* attributes, CK_ULONG count)
{
    // Throws before the content is touched, so a refused list leaves the template as it was.
    CheckAttributes(attributes, count);
    RunLoggingFailure(
        "CP11Template::Copy ",
        [&] {
            // All are made before the old ones go, because a value may lie in the old content.
            std::vector<std::unique_ptr<CAttribute>> made;
            for (CK_ULONG i = 0; i < count; ++i)
                made.push_back(MakeAttribute(attributes[i]));
            // Up to here a failure keeps the old content; the vector owns the new attributes until
            // Append takes them one by one.
            Clear();
            for (auto& attribute : made)
                Append(std::move(attribute));
        },
        LOG_ERROR);
}

void CP11Template::Copy(const CK_ATTRIBUTE_TYPE* types, CK_ULONG count)
{
    if ((types == nullptr) != (count == 0))
        throw CP11Exception(CKR_ARGUMENTS_BAD);
    RunLoggingFailure(
        "CP11Template::Copy ",
        [&] {
            Clear();
            // Each type starts as a string attribute without a value, whatever its kind, and only
            // its name and type are known yet.
            for (CK_ULONG i = 0; i < count; ++i)
                AddString(types[i], GetCkaName(types[i]), nullptr);
        },
        LOG_ERROR);
}

void CP11Template::Copy(const CP11Base* other)
{
    if (other == nullptr)
        throw CP11Exception(CKR_ARGUMENTS_BAD);
    if (!m_attributes.Assign(&other->GetAttributes()))
        throw CP11Exception(CKR_HOST_MEMORY);
}

bool CP11Template::Merge(const CK_ATTRIBUTE* attributes, CK_ULONG count)
{
    CheckAttributes(attributes, count);
    return RunLoggingFailure(
        "CP11Template::Merge ",
        [&] {
            bool changed = false;
            for (CK_ULONG i = 0; i < count; ++i) {
                // Built first even if it is then dropped, so that the comparison sees the value in
                // the form in which it would be stored.
                std::unique_ptr<CAttribute> made = MakeAttribute(attributes[i]);
                // Searched anew for each element: a type listed twice meets what its first
                // occurrence stored, and the last value wins.
                CAttribute* present = FindAttribute(attributes[i].type);
                if (present && HasValue(*present, made->GetValue(), made->GetSize()))
                    continue;
                // Changed in place, so it keeps its position, while new types go to the end.
                // Merging label "b" and an equal CKA_TOKEN into label "a" rewrites the label alone
                // and returns true.
                if (present)
                    Fill(*present, attributes[i]);
                else
                    Append(std::move(made));
                changed = true;
            }
            return changed;
        },
        LOG_ERROR);
}

asn_node_ptr CP11Template::Encode() const
{
    return RunLoggingFailure(
        "CP11Template::Encode",
        [&] {
            // Hex 31 is the tag of an ASN.1 SET. Its elements follow the order of the list and are
            // not sorted.
            asn_node_ptr set(asn_node_new_hex("31"));
            for (const CAttribute* attribute : m_attributes)
                AppendNode(set, EncodeAttribute(*attribute));
            return set;
        },
        LOG_ERROR);
}

void CP11Template::Decode(const asn_node* set)
{
    // Comes before the null test, so decoding nothing gives an empty template and no error.
    Clear();
    if (set == nullptr)
        return;
    RunLoggingFailure(
        "CP11Template::Decode",
        [&] {
            if (!asn_node_is_hex(set, "31"))
                throw CP11Exception(CKR_DATA_INVALID);
            for (const asn_node* item = asn_node_child(set); item; item = asn_node_next(item)) {
                DecodeAttributeType(item);
                // The value is the second child of an item. An item that has only its type adds no
                // attribute.
                if (asn_node_next(asn_node_child(item)) != nullptr)
                    Append(MakeAttribute(CDecodedAttribute(item).Get()));
            }
        },
        LOG_ERROR);
}

// Gives CK_FALSE for a stored false as well as for a null attribute, a null value or a wrong size;
// found tells these apart.
CK_BBOOL CP11Template::GetBoolValue(const CK_ATTRIBUTE* attribute, bool* found)
{
    return ReadValue<CK_BBOOL>(attribute, found);
}

// Wants exactly sizeof(CK_ULONG) bytes: a shorter number is not widened but read as 0 with found
// false.
CK_ULONG CP11Template::GetULongValue(const CK_ATTRIBUTE* attribute, bool* found)
{
    return ReadValue<CK_ULONG>(attribute, found);
}
