// An application's template in the trace log.

#include "base/token_eid/eid_dialect.h"
#include "base/token_eid/token_eid.h"
#include "pkcs11/objects/attribute_dump.h"
#include "pkcs11/objects/template.h"

namespace {

constexpr char kNothing[] = "(null)";

const char* OrNothing(const char* name) { return name != nullptr ? name : kNothing; }

void DumpNumber(EP11Kind kind, CK_ULONG number)
{
    if (kind == P11_KIND_ULONG || kind == P11_KIND_HW_FEATURE)
        LogPrint(LOG_DATA, "0x%.8lx\n", number);
    else
        LogPrint(LOG_DATA, "%s\n", OrNothing(GetNumberName(kind, number)));
}

/// Nobody has checked the entry yet: a value whose length does not fit its kind is shown as bytes. The object's class
/// is not known either, so every CKA_VALUE counts as a key.
void DumpValue(const CK_ATTRIBUTE& entry)
{
    if (IsSecretAttribute(entry.type, CKO_SECRET_KEY))
        return LogPrint(LOG_DATA, "<secret value> (0x%.8lx)\n", entry.ulValueLen);
    if (entry.pValue == nullptr || IsLengthImpossible(entry.ulValueLen))
        return LogPrint(LOG_DATA, "%s\n", kNothing);

    const EP11Kind kind = GetCkaValueKind(entry.type);
    bool isNumber = false;
    const CK_ULONG number = CP11Template::GetULongValue(&entry, &isNumber);
    if (IsNumberKind(kind) && isNumber)
        DumpNumber(kind, number);
    else if (kind == P11_KIND_BOOL && entry.ulValueLen > 0)
        LogPrint(LOG_DATA, "CK_%s\n", TrueFalseCapitals(*static_cast<const CK_BBOOL*>(entry.pValue)));
    else
        DumpAttributeValue(LOG_DATA, entry.type, CKO_SECRET_KEY, entry.pValue, entry.ulValueLen);
}

} // namespace

void CP11Token_eiD::logTemplate(const CK_ATTRIBUTE* attributes, CK_ULONG count) const
{
    CMethodFrame(kEidDialect, "dumpTemplate", attributes, count).Run([&] {
        for (CK_ULONG i = 0; attributes != nullptr && i < count; ++i) {
            LogPrint(LOG_INFO, "%s : \n", OrNothing(GetCkaName(attributes[i].type)));
            const CLogIndent indent;
            DumpValue(attributes[i]);
        }
    });
}
