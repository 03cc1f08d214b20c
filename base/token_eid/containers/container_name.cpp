#include "base/token_eid/containers/container_name.h"

#include "base/token_eid/eid_dialect.h"
#include "common/bytes/utf_text.h"
#include "crypto/digest.h"

#include <algorithm>

namespace eid {
namespace {

constexpr char kNamePrefix[] = "Talvo+";
constexpr size_t kSha1HexDigits = 40;
/// Counted from the end of the name's field. The dashes make it look like the GUIDs that other programs use.
constexpr size_t kDashesFromEnd[] = {10, 15};

std::string HashTime(time_t time)
{
    tm utc{};
    char text[sizeof "YYYYmmddHHMMSS"] = {};
    const size_t length = strftime(text, sizeof text, "%Y%m%d%H%M%S", gmtime_r(&time, &utc));
    char hash[kSha1HexDigits + 1] = {};
    CSHA1(text, length).GetResult(hash, DIGEST_FORMAT_HEX_LOWER);
    return hash;
}

} // namespace

std::string generateContainerName(const char* serialNumber, time_t now)
{
    std::string name;
    CMethodFrame(kEidDialect, __func__, &name, kContainerNameUnits).Run([&] {
        name = kNamePrefix + std::string(serialNumber != nullptr ? serialNumber : "") + "-" + HashTime(now);
        name.resize(kContainerNameUnits - 1);
        for (const size_t distance : kDashesFromEnd)
            name[kContainerNameUnits - distance] = '-';
    });
    return name;
}

std::string GetRecordName(const container_map_record& record)
{
    const size_t size = sizeof *record.name * (std::find(record.name, std::end(record.name), 0) - record.name);
    if (size == 0)
        return {};
    std::string name(Utf16ToUtf8(record.name, size, nullptr), '\0');
    name.resize(Utf16ToUtf8(record.name, size, name.data()));
    return name;
}

bool SetRecordName(container_map_record& record, const std::string& name)
{
    const size_t size = Utf8ToUtf16(name.data(), name.size(), nullptr);
    if (size == 0 || size > sizeof record.name)
        return false;
    std::fill(record.name, std::end(record.name), 0);
    Utf8ToUtf16(name.data(), name.size(), record.name);
    return true;
}

} // namespace eid
