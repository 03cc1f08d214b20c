// An application's template in the log.

#include "pkcs11/objects/attribute_dump.h"
#include "pkcs11/objects/template.h"
#include "token/card_token.h"

namespace {

/// The object's class is not known yet, so every CKA_VALUE counts as a key.
bool IsSecret(CK_ATTRIBUTE_TYPE type)
{
    return IsSecretAttribute(type, CKO_SECRET_KEY) || type == CKA_CUSTOM_TOKEN_ADMIN_KEY_CHANGE;
}

/// Nobody has checked the entry yet: a value whose length does not fit its kind is shown as bytes.
void LogValue(const CK_ATTRIBUTE& entry)
{
    const EP11Kind kind = GetCkaValueKind(entry.type);
    bool isNumber = false;
    const CK_ULONG number = CP11Template::GetULongValue(&entry, &isNumber);
    const char* name = isNumber ? GetNumberName(kind, number) : nullptr;

    if (name != nullptr)
        LogPrint(LOG_DATA, "%s\n", name);
    else if (kind == P11_KIND_ULONG && isNumber)
        LogPrint(LOG_DATA, "0x%.8lx\n", number);
    else if (kind == P11_KIND_BOOL && entry.ulValueLen > 0)
        LogPrint(LOG_DATA, "CK_%s\n", TrueFalseCapitals(*static_cast<const CK_BBOOL*>(entry.pValue)));
    else
        LogDump(LOG_DATA, entry.pValue, entry.ulValueLen);
}

} // namespace

void CP11CardToken::logTemplate(const CK_ATTRIBUTE* attributes, CK_ULONG count) const
{
    if (attributes == nullptr || !IsLogging(LOG_DATA))
        return;
    for (const CK_ATTRIBUTE* entry = attributes; entry != attributes + count; ++entry) {
        LogPrint(LOG_DATA, "%s : \n", GetCkaName(entry->type));
        CLogIndent indent;
        if (IsSecret(entry->type))
            LogPrint(LOG_DATA, "<secret value> (0x%.8lx)\n", entry->ulValueLen);
        else if (entry->pValue != nullptr && !IsLengthImpossible(entry->ulValueLen))
            LogValue(*entry);
    }
}

void CP11CardToken::logCaptioned(const template_caption& caption, const CK_ATTRIBUTE* attributes, CK_ULONG count) const
{
    if (!IsLogging())
        return;
    LogPrint(LOG_INFO, "%s\n", caption.above);
    logTemplate(attributes, count);
    LogPrint(LOG_INFO, "%s\n", caption.below);
}
