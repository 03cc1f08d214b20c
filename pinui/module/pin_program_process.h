/// The PIN-entry program as a child process of the application.
#pragma once

#include <cstdint>
#include <sys/types.h>

class CPinProgramProcess
{
public:
    CPinProgramProcess() = default;
    ~CPinProgramProcess() { Release(); }

    CPinProgramProcess(const CPinProgramProcess&) = delete;
    CPinProgramProcess& operator=(const CPinProgramProcess&) = delete;

    /// Makes the process, which runs the program after Release, or else after a delay in milliseconds. The program gets
    /// the words of `arguments`, 15 at most. 0 or an error number; a program that can't be run ends with exit code 1.
    [[nodiscard]] uint64_t Start(const char* path, const char* arguments, uint32_t delay);
    void Release();

    /// 0 when none was started, or after Finish.
    pid_t GetId() const { return m_id; }

    bool HasEnded() const;

    /// Waits up to a number of milliseconds for the program to end.
    void WaitForEnd(uint32_t time) const;

    /// Collects the program: gives it `patience` times a number of milliseconds to end by itself, then kills it.
    void Finish(uint32_t pause, int patience);

    void Kill() const;

private:
    pid_t m_id = 0;
    int m_gate = -1; // The new process waits for this event descriptor.
};
