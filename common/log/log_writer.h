/// What writes finished log texts to an open target.
#pragma once

#include "common/log/log_target.h"

#include <memory>
#include <string>

class CLogWriter
{
public:
    virtual ~CLogWriter() = default; // closes the target
    /// Writes the whole text or leaves it out. The colour is a level's colour index.
    virtual bool Write(const std::string& text, uint64_t colour) = 0;
};

// Null when the target can't be opened. The writer follows later changes of the target's numbers, and so must not
// outlive it.
std::unique_ptr<CLogWriter> OpenLogFile(const CLogTarget& target);
/// After each datagram it waits so many microseconds, to let the receiver keep up.
std::unique_ptr<CLogWriter> OpenLogUdp(const CLogTarget& target, unsigned pause);
std::unique_ptr<CLogWriter> OpenLogTerminal(const CLogTarget& target);

/// Opens a log's file with these flags beside its own, and makes it when there is none. -1 when it can't be had, or is
/// no regular file.
int OpenLogDescriptor(const std::string& path, int flags);
