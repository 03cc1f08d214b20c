/// The exception of the card layers, which carries one of the error numbers.
#pragma once

#include "common/error_numbers.h"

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

inline void require_ias(bool condition, unsigned long error)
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
