/// For tests of programs whose folders are fixed.
#pragma once

#include <fstream>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

/// Gives this thread a view of the file system of its own, in which it may mount other folders over those. Whoever
/// isn't root becomes it there.
inline bool enterOwnNamespace()
{
    const uid_t user = geteuid();
    const gid_t group = getegid();
    if (unshare(CLONE_NEWNS | (user != 0 ? CLONE_NEWUSER : 0)) != 0)
        return false;
    if (user != 0) {
        std::ofstream("/proc/self/setgroups") << "deny";
        std::ofstream("/proc/self/uid_map") << "0 " << user << " 1";
        std::ofstream("/proc/self/gid_map") << "0 " << group << " 1";
    }
    return mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
}
