#include "crypto/certificates/x500_attributes.h"

#include <cstring>

const asn_x500_attribute asn_x500_attribute_table[kX500AttributeCount] = {
    {0x40, "2.5.4.3", "CN"},
    {0x200, "2.5.4.4", "SN"},
    {0x800, "2.5.4.5", "SERIALNUMBER"},
    {0x80, "2.5.4.6", "C"},
    {0x100, "2.5.4.7", "L"},
    {0x4000, "2.5.4.8", "S"},
    {0x10, "2.5.4.10", "O"},
    {0x20, "2.5.4.11", "OU"},
    {0x2000, "2.5.4.12", "T"},
    {0x400, "1.2.840.113549.1.9.1", "E"},
    {0x1000, "0.9.2342.19200300.100.1.25", "DC"},
};

const asn_x500_attribute* asn_x500_attribute_by_oid(const char* oid)
{
    if (oid == nullptr)
        return nullptr;
    for (const asn_x500_attribute& attribute : asn_x500_attribute_table)
        if (strcmp(attribute.oid, oid) == 0)
            return &attribute;
    return nullptr;
}
