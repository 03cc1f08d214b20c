#include "base/cardlib/files/file_names.h"

#include "common/bytes/hex_text.h"

#include <cstdio>
#include <cstring>

using cardlib::CNameField;

namespace {

constexpr const char* kExchangePrefix = "kxc";
constexpr const char* kSignaturePrefix = "ksc";

} // namespace

CNameField::CNameField(const char* name)
{
    if (name != nullptr)
        memcpy(m_text, name, strnlen(name, kNameFieldLength));
}

bool CNameField::operator==(const CNameField& other) const { return strcmp(m_text, other.m_text) == 0; }

bool CNameField::StartsWith(const char* prefix) const { return strncmp(m_text, prefix, strlen(prefix)) == 0; }

void BKMD_FillContainerFileName(const BKMD_CARD_DATA&, BKMD_FILE_NAME& name, uint8_t index)
{
    snprintf(name, sizeof name, "cont%02x", index);
}

void BKMD_FillDataFileName(const BKMD_CARD_DATA&, BKMD_FILE_NAME& name, uint8_t index)
{
    snprintf(name, sizeof name, "data%02i", index);
}

BKMD_RESULT BKMD_FillCertFileName(const BKMD_CARD_DATA&, BKMD_FILE_NAME& name, uint8_t index, uint32_t keySpec)
{
    memset(name, 0, sizeof name);
    if (keySpec != BK_MD_KEY_SPEC_EXCHANGE && keySpec != BK_MD_KEY_SPEC_SIGNATURE)
        return SCARD_E_INVALID_VALUE;
    snprintf(name, sizeof name, "%s%02x", keySpec == BK_MD_KEY_SPEC_EXCHANGE ? kExchangePrefix : kSignaturePrefix,
             index);
    return 0;
}

BKMD_RESULT BKMD_CheckCertFileName(const char* name)
{
    const CNameField field(name);
    const char* text = field.GetText();
    return GetHexDigit(text[3]) >= 0 && GetHexDigit(text[4]) >= 0 && text[5] == '\0' ? 0 : SCARD_E_UNEXPECTED;
}

bool BKMD_IsCompressedFile(const char* directory, const char* file)
{
    const cardlib::file_path path{directory, file};
    if (path.directory == BK_MD_DIR_VENDOR || path.Is(BK_MD_DIR_MSCP, BK_MD_FILE_ROOT_STORE))
        return true;
    return path.directory == BK_MD_DIR_MSCP && BKMD_CheckCertFileName(file) == 0 &&
           (path.file.StartsWith(kSignaturePrefix) || path.file.StartsWith(kExchangePrefix));
}
