#include "pinui/module/pin_program_process.h"

#include <csignal>
#include <fstream>
#include <gtest/gtest.h>

TEST(PinProgramProcess, CanBeAskedToEndWhateverItsCallerBlocks)
{
    sigset_t blocked;
    sigset_t before;
    sigemptyset(&blocked);
    sigaddset(&blocked, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &blocked, &before);
    CPinProgramProcess program;
    ASSERT_EQ(0u, program.Start("/bin/sleep", "20", 0));
    pthread_sigmask(SIG_SETMASK, &before, nullptr);

    std::string name;
    while (name != "sleep")
        std::ifstream("/proc/" + std::to_string(program.GetId()) + "/comm") >> name;
    kill(program.GetId(), SIGTERM);
    const time_t start = time(nullptr);
    program.Finish(100, 70);
    EXPECT_LT(time(nullptr) - start, 5);
}
