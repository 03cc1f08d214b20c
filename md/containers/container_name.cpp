/// The name of a new key container.
#include "common/edition.h"
#include "common/log/log.h"
#include "crypto/digest.h"
#include "md/card_wrapper.h"

#include <string>

namespace {

constexpr size_t kSha1HexDigits = 40;
/// Dashes in place of these characters make the name look like the GUIDs that other programs name containers with.
constexpr size_t kDashPositions[] = {25, 30};

std::string DigestOfTime(time_t now)
{
    tm utc{};
    char digits[sizeof "YYYYmmddHHMMSS"] = {};
    gmtime_r(&now, &utc);
    strftime(digits, sizeof digits, "%Y%m%d%H%M%S", &utc);
    char digest[kSha1HexDigits + 1] = {};
    CSHA1(digits, sizeof digits).GetResult(digest, DIGEST_FORMAT_HEX_LOWER); // the terminating zero is hashed too
    return digest;
}

} // namespace

void CMDWrapper::ConstructContainerName(const char* serial, char (&name)[kNewContainerNameSize], time_t now)
{
    const char* number = serial != nullptr ? serial : "";
    LogEnter("CMDWrapper::ConstructContainerName(%s,%p)\n", number, static_cast<void*>(name));
    memset(name, 0, sizeof name);
    (std::string(kEditionCard.containerNameTag) + number + "-" + DigestOfTime(now)).copy(name, sizeof name - 1);
    for (const size_t position : kDashPositions)
        name[position] = '-';
    LogLeave("CMDWrapper::ConstructContainerName() [ %s ]\n", name);
}
