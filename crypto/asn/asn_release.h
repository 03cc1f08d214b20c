/// Scoped owners for the records of the DER library: std::unique_ptr that calls the record's own free function.
#pragma once

template <auto Free>
struct asn_release
{
    template <typename T>
    void operator()(T* record) const
    {
        Free(record);
    }
};
