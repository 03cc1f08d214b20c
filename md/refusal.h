/// How a step of the card wrapper gives up with a line in the log.
#pragma once

/// Writes the line at the error level and throws c_ias_exception. The format carries its own line feed.
[[noreturn]] void Refuse(unsigned long error, const char* format, ...) __attribute__((format(printf, 2, 3)));
