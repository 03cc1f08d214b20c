#include "ias/transport/status_word.h"

#include "ias/ias_exception.h"

namespace {

struct meaning
{
    uint16_t mask;
    uint16_t value;
    unsigned long error;
};

constexpr meaning kMeanings[] = {
    {0xFFFF, kStatusOk, 0},
    {0xFFFF, 0x6282, kScardEof},
    {0xFFFF, 0x6283, kErrorInvalidTargetHandle}, // a deactivated file
    {0xFF00, 0x6300, kScardWrongChv},
    {0xFFFF, 0x6400, kErrorFunctionFailed},
    {0xFFFF, 0x6700, kNteBadLen},
    {0xFFFF, 0x6881, kNteNotSupported},
    {0xFFFF, 0x6883, kScardUnexpected},
    {0xFFFF, 0x6884, kNteBadType},
    {0xFFFF, 0x6982, kScardSecurityViolation},
    {0xFFFF, 0x6983, kScardChvBlocked},
    {0xFFFF, 0x6984, kNteBadData},
    {0xFFFF, 0x6985, kNtePerm},
    {0xFFFF, 0x6986, kErrorBadCommand},
    {0xFFFF, 0x6A80, kNteBadData},
    {0xFFFF, 0x6A81, kErrorCallNotImplemented},
    {0xFFFF, 0x6A82, kScardFileNotFound},
    {0xFFFF, 0x6A84, kScardWriteTooMany},
    {0xFFFF, 0x6A86, kScardInvalidParameter},
    {0xFFFF, 0x6A88, kNteNotFound},
    {0xFFFF, 0x6B00, kScardInvalidParameter},
    {0xFFFF, 0x6D00, kNteNotSupported},
    {0xFFFF, 0x6E00, kErrorUnsupportedType},
};

} // namespace

unsigned long get_status_error(uint16_t status)
{
    for (const meaning& row : kMeanings)
        if ((status & row.mask) == row.value)
            return row.error;
    return kScardUnexpected;
}

int get_tries_left(uint16_t status) { return (status & 0xFFF0) == 0x63C0 ? status & 0x0F : -1; }
