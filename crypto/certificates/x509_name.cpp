#include "crypto/certificates/x500_attributes.h"
#include "crypto/certificates/x509_internal.h"

namespace {

/// Writes text, or only counts it.
class CNameWriter
{
public:
    explicit CNameWriter(char* output) : m_output(output) {}

    void BeginEntry()
    {
        if (!m_is_first)
            Put(", ");
        m_is_first = false;
    }

    void Put(const char* text)
    {
        const size_t length = strlen(text);
        if (m_output != nullptr)
            memcpy(m_output + m_length, text, length);
        m_length += length;
    }

    bool PutValue(const asn_node* value)
    {
        const int length = asn_node_get_text(value, m_output != nullptr ? m_output + m_length : nullptr);
        m_length += length > 0 ? static_cast<size_t>(length) : 0;
        return length >= 0;
    }

    bool IsWriting() const { return m_output != nullptr; }
    int GetLength() const { return static_cast<int>(m_length); }

private:
    char* m_output;
    size_t m_length = 0;
    bool m_is_first = true;
};

enum class EResult
{
    Written,
    NotSelected,
    Malformed,
};

EResult WriteAttribute(const asn_node* attribute, uint32_t mode, CNameWriter& writer)
{
    CAsnReader parts(attribute, 0x30);
    char oid[kBerOidTextSize];
    if (!asn_read_oid(parts.TakeAny(), oid))
        return EResult::Malformed;
    const asn_x500_attribute* known = asn_x500_attribute_by_oid(oid);
    const uint32_t selected = mode & X509_NAME_ALL;
    if (known != nullptr ? (selected & known->bit) == 0 : selected != X509_NAME_ALL)
        return EResult::NotSelected;

    writer.BeginEntry();
    const uint32_t form = mode & 0xF;
    if (form == X509_NAME_SHORT || form == X509_NAME_OIDS) {
        writer.Put(form == X509_NAME_SHORT && known != nullptr ? known->name : oid);
        writer.Put("=");
    }
    const asn_node* value = parts.TakeAny();
    return value == nullptr || writer.PutValue(value) ? EResult::Written : EResult::Malformed;
}

} // namespace

int asn_x509_name_text(const asn_node* name, uint32_t mode, char* output)
{
    if ((mode & 0xF) == X509_NAME_DER)
        return name != nullptr ? asn_encode(name, false, reinterpret_cast<uint8_t*>(output)) : -1;
    if (!asn_node_is_hex(name, "30"))
        return -1;

    CNameWriter writer(output);
    for (const asn_node* set = name->child; set != nullptr; set = set->next) {
        if (!asn_node_is_hex(set, "31"))
            return -1;
        for (const asn_node* attribute = set->child; attribute != nullptr; attribute = attribute->next) {
            const EResult result = WriteAttribute(attribute, mode, writer);
            if (result == EResult::Malformed)
                return -1;
            if (result == EResult::NotSelected)
                break; // the rest of the set goes with it
        }
    }
    return writer.GetLength() + (writer.IsWriting() ? 0 : 1);
}
