/*
 * Answers for the ids that a derived class doesn't take, and keeps the rule for output lengths in
 * one place.
 */
#include "crypto/keys/key_context.h"

#include <cstring>

bool CKeyContext::SetAttribute(uint64_t, const void*, uint64_t) { return Report(KEY_ATTRIBUTE_TYPE_INVALID); }
bool CKeyContext::GetAttribute(uint64_t, void*, uint64_t* length)
{
    return Report(length == nullptr ? KEY_ARGUMENTS_BAD : KEY_ATTRIBUTE_TYPE_INVALID);
}
bool CKeyContext::SetParam(uint64_t, uint64_t) { return Report(KEY_ATTRIBUTE_TYPE_INVALID); }
bool CKeyContext::GetParam(uint64_t, uint64_t*) { return Report(KEY_ATTRIBUTE_TYPE_INVALID); }

bool CKeyContext::ReportNeed(uint64_t need, const void* buffer, uint64_t* length)
{
    // Compared before the room is overwritten with the need. With a need of 32 and a room of 20,
    // the caller reads 32 and gets KEY_DATA_LEN_RANGE.
    const bool fits = buffer == nullptr || *length >= need;
    *length = need;
    return Report(fits ? KEY_OK : KEY_DATA_LEN_RANGE);
}

bool CKeyContext::ReportValue(const void* value, uint64_t valueLength, void* buffer, uint64_t* length)
{
    if (length == nullptr)
        return Report(KEY_ARGUMENTS_BAD);
    if (!ReportNeed(valueLength, buffer, length))
        return false;
    if (buffer != nullptr && valueLength != 0)
        memcpy(buffer, value, valueLength);
    return true;
}
