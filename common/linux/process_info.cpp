#include "common/linux/process_info.h"

#include "common/bytes/path_text.h"

#include <cstring>
#include <pthread.h>
#include <sys/auxv.h>
#include <unistd.h>

namespace {

/// Linux puts it behind the path when the file has been replaced since the program's start, as by an upgrade.
constexpr char kReplacedMark[] = " (deleted)";
constexpr ssize_t kReplacedMarkLength = sizeof kReplacedMark - 1;

} // namespace

bool GetExecutablePath(bool fullPath, char* destination, size_t size)
{
    char path[8192];
    ssize_t length = readlink("/proc/self/exe", path, sizeof path - 1);
    if (length <= 0 || destination == nullptr)
        return false;
    path[length] = 0;
    if (length > kReplacedMarkLength && strcmp(path + length - kReplacedMarkLength, kReplacedMark) == 0)
        path[length - kReplacedMarkLength] = 0;
    const char* text = fullPath ? path : GetFileName(path);
    if (strlen(text) >= size)
        return false;
    strcpy(destination, text);
    return true;
}

bool IsServiceProcess() { return false; }

uint64_t GetProcessId() { return static_cast<uint64_t>(getpid()); }

uint64_t GetThreadId() { return static_cast<uint64_t>(pthread_self()); }

bool HasRaisedRights() { return getauxval(AT_SECURE) != 0; }

bool PassesRaisedRightsOn()
{
    const bool isUserAgain = geteuid() == getauxval(AT_UID) && getegid() == getauxval(AT_GID);
    return HasRaisedRights() && !isUserAgain;
}
