#include "token/stores/data_numbers.h"

#include "common/log/log.h"
#include "pkcs11/api/p11_exception.h"
#include "pkcs11/objects/object.h"

#include <algorithm>

namespace {

constexpr std::string_view kPrefix = "data";

bool IsDigit(char character) { return character >= '0' && character <= '9'; }

} // namespace

std::optional<unsigned> ParseDataFileName(std::string_view name)
{
    if (name.size() != kPrefix.size() + 2 || name.substr(0, kPrefix.size()) != kPrefix)
        return std::nullopt;
    const char tens = name[kPrefix.size()];
    const char ones = name.back();
    if (!IsDigit(tens) || !IsDigit(ones))
        return std::nullopt;
    return 10 * (tens - '0') + (ones - '0');
}

std::string GetDataFileName(const CP11Object& object)
{
    CK_ULONG length = 0;
    const uint8_t* name = object.GetBytes(CKA_USER_ID, &length);
    return std::string(name, std::find(name, name + length, 0));
}

unsigned CDataNumbers::FindFree(unsigned first) const
{
    for (unsigned number = first; number < m_count; ++number)
        if (!m_used[number])
            return number;
    LogPrint(LOG_ERROR, "Data object file range.\n");
    throw CP11Exception(CKR_DEVICE_MEMORY);
}

void CDataNumbers::Mark(unsigned number, bool used)
{
    if (number < m_count)
        m_used[number] = used;
}
