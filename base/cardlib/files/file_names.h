/// The directories and files of the eiD card, and which of them are stored compressed.
#pragma once

#include "base/cardlib/transport/card_context.h"

// Only the first 8 characters of a name count. A null or empty directory is the root.
constexpr size_t kNameFieldLength = 8;
using BKMD_FILE_NAME = char[kNameFieldLength + 1];

constexpr const char* BK_MD_DIR_ROOT = "";
constexpr const char* BK_MD_FILE_CACHE = "cardcf";

/// What the card shares with programs that know it through a minidriver: the container map and the certificates.
constexpr const char* BK_MD_DIR_MSCP = "mscp";
constexpr const char* BK_MD_FILE_CONTAINER_MAP = "cmapfile";
/// The root certificates; in the vendor directory, their attributes.
constexpr const char* BK_MD_FILE_ROOT_STORE = "msroots";

/// What only PKCS#11 knows: data objects and further attributes of containers.
constexpr const char* BK_MD_DIR_VENDOR = "bk_p11";

// The access byte of a new file or directory. Only a public file can be read without a login.
constexpr uint8_t BK_MD_ACCESS_PUBLIC = 0x3D;
constexpr uint8_t BK_MD_ACCESS_PRIVATE = 0x3C;

constexpr uint32_t BK_MD_KEY_SPEC_EXCHANGE = 1;
constexpr uint32_t BK_MD_KEY_SPEC_SIGNATURE = 2;

/// "cont0a" for container 10.
void BKMD_FillContainerFileName(const BKMD_CARD_DATA& card, BKMD_FILE_NAME& name, uint8_t index);
/// "data10" for data object 10.
void BKMD_FillDataFileName(const BKMD_CARD_DATA& card, BKMD_FILE_NAME& name, uint8_t index);
/// "kxc0a" or "ksc0a"; SCARD_E_INVALID_VALUE and an empty name for another key spec.
BKMD_RESULT BKMD_FillCertFileName(const BKMD_CARD_DATA& card, BKMD_FILE_NAME& name, uint8_t index, uint32_t keySpec);

/// 0 for a name of five characters that ends with two hexadecimal digits, else SCARD_E_UNEXPECTED.
[[nodiscard]] BKMD_RESULT BKMD_CheckCertFileName(const char* name);

/// Every file of the vendor directory, the root store and the certificates.
bool BKMD_IsCompressedFile(const char* directory, const char* file);

namespace cardlib {

/// A name as it travels: 8 bytes, filled up with zeros.
class CNameField
{
public:
    CNameField(const char* name);

    const char* GetText() const { return m_text; }
    bool operator==(const CNameField& other) const;
    bool StartsWith(const char* prefix) const;

private:
    BKMD_FILE_NAME m_text = {};
};

struct file_path
{
    CNameField directory;
    CNameField file;

    bool Is(const char* otherDirectory, const char* otherFile) const
    {
        return directory == otherDirectory && file == otherFile;
    }
    bool IsContainerMap() const { return Is(BK_MD_DIR_MSCP, BK_MD_FILE_CONTAINER_MAP); }
};

} // namespace cardlib
