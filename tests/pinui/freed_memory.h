/// Finds secrets that are given back to the heap without being wiped.
#pragma once

/// Looks at everything that this program deletes while the object lives; one at a time.
class CFreedMemoryWatch
{
public:
    explicit CFreedMemoryWatch(const char* secret);
    ~CFreedMemoryWatch();

    int GetFinds() const;
};
