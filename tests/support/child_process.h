/// For tests that fork, and for those that end a process.
#pragma once

#include <sys/wait.h>
#include <unistd.h>

// The address sanitizer allows no other thread to be at work during a fork, the thread sanitizer no new ones after it.
#ifdef __has_feature
constexpr bool kHasAddressSanitizer = __has_feature(address_sanitizer);
constexpr bool kHasThreadSanitizer = __has_feature(thread_sanitizer);
#else
constexpr bool kHasAddressSanitizer = false;
constexpr bool kHasThreadSanitizer = false;
#endif

/// What the work returns in a child process; -1 when the child doesn't end by itself.
template <typename Work>
int RunInChild(const Work& work)
{
    const pid_t child = fork();
    if (child == 0) {
        alarm(20);
        _exit(work());
    }
    int status = 0;
    waitpid(child, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}
