/// The error of the card layers, and its numbers.
#pragma once

#include "common/error_numbers.h"

/// The numbers of cryptography and smart cards. Like the general ones they have their names from Windows.
enum e_ias_error : unsigned long
{
    kNteBadKey = 0x80090003,
    kNteBadLen = 0x80090004,
    kNteBadData = 0x80090005,
    kNteBadSignature = 0x80090006,
    kNteBadAlgId = 0x80090008,
    kNteBadType = 0x8009000A,
    kNteBadKeyState = 0x8009000B, // a key object from the card is unusable
    kNtePerm = 0x80090010,
    kNteNotFound = 0x80090011,
    kNteBadKeysetParam = 0x8009001F, // a key object for the card is unusable
    kNteFail = 0x80090020,           // of a cipher
    kNteNotSupported = 0x80090029,

    kUnexpected = 0x8000FFFF,

    kScardInternalError = 0x80100001,
    kScardInvalidHandle = 0x80100003,
    kScardInvalidParameter = 0x80100004,
    kScardNoMemory = 0x80100006,
    kScardInsufficientBuffer = 0x80100008,
    kScardNoSmartcard = 0x8010000C,
    kScardInvalidValue = 0x80100011, // arguments refused before anything was sent
    kScardCommError = 0x80100013,    // not transmitted
    kScardUnexpected = 0x8010001F,   // an answer that nobody expects
    kScardDirNotFound = 0x80100023,
    kScardFileNotFound = 0x80100024,
    kScardWriteTooMany = 0x80100028,
    kScardInvalidChv = 0x8010002A,
    kScardNoKeyContainer = 0x80100030,
    kScardSecurityViolation = 0x8010006A,
    kScardWrongChv = 0x8010006B,
    kScardChvBlocked = 0x8010006C,
    kScardEof = 0x8010006D,
    kScardCardNotAuthenticated = 0x8010006F,
};

/// Thrown inside the card layers and caught by their operations. Code 0 ends an operation early, with success.
class c_ias_exception
{
public:
    explicit c_ias_exception(unsigned long code) : m_code(code) {}
    virtual ~c_ias_exception() = default;

    unsigned long get_code() const { return m_code; }

private:
    unsigned long m_code;
};

inline void require(bool condition, unsigned long error)
{
    if (!condition)
        throw c_ias_exception(error);
}

/// Runs steps that may throw; 0 when all went well.
template <typename Steps>
unsigned long get_error_of(const Steps& steps)
{
    try {
        steps();
        return 0;
    } catch (const c_ias_exception& e) {
        return e.get_code();
    }
}
