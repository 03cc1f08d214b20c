/// Hooks around what the card wrapper does to a card.
#pragma once

#include "ias/ias_exception.h"

#include <cstdint>
#include <utility>

class c_ias_card;

/// The base of records that carry a value between an operation and a derived hook class.
struct CMDNotifyParam
{
    virtual ~CMDNotifyParam() = default;

    unsigned long value = 0;
};

/// A Begin hook that returns false ends its operation with the hook's last error. An End hook receives the result code,
/// 0 for success. The hooks of this class let everything pass.
class CMDNotify
{
public:
    /// The card is borrowed, and may be null.
    explicit CMDNotify(c_ias_card* card) : m_card(card) {}
    virtual ~CMDNotify() = default;

    CMDNotify(const CMDNotify&) = delete;
    CMDNotify& operator=(const CMDNotify&) = delete;

    /// Returns the previous card.
    c_ias_card* SetCard(c_ias_card* card) { return std::exchange(m_card, card); }
    unsigned long GetLastError() const { return m_lastError; }

    virtual bool OnInitialize() { return Pass(); }
    virtual bool OnInitializeAbort(unsigned long /*error*/) { return Pass(); }
    virtual bool OnFinalize() { return Pass(); }

    virtual bool OnSignDataBegin(unsigned long /*reserved*/, uint8_t /*index*/, bool /*signing*/,
                                 const char* /*algorithm*/, const void* /*data*/, uint64_t /*length*/)
    {
        return Pass();
    }
    virtual bool OnSignDataEnd(unsigned long /*result*/) { return Pass(); }

    virtual bool OnKeyGenerateBegin(unsigned long /*reserved*/, uint8_t /*index*/, bool /*signing*/) { return Pass(); }
    virtual bool OnKeyGenerateEnd(unsigned long /*result*/) { return Pass(); }
    virtual bool OnKeyImportBegin(unsigned long /*reserved*/, uint8_t /*index*/, bool /*signing*/) { return Pass(); }
    virtual bool OnKeyImportEnd(unsigned long /*result*/) { return Pass(); }
    virtual bool OnKeyDestroyBegin(unsigned long /*reserved*/, uint8_t /*index*/, bool /*signing*/) { return Pass(); }
    virtual bool OnKeyDestroyEnd(unsigned long /*result*/) { return Pass(); }

    virtual bool OnFileCreateBegin(const char* /*directory*/, const char* /*file*/, unsigned long /*reserved*/)
    {
        return Pass();
    }
    virtual bool OnFileCreateEnd(unsigned long /*result*/) { return Pass(); }
    virtual bool OnFileWriteBegin(const char* /*directory*/, const char* /*file*/, const void* /*data*/,
                                  uint64_t /*length*/)
    {
        return Pass();
    }
    virtual bool OnFileWriteEnd(unsigned long /*result*/) { return Pass(); }
    virtual bool OnFileDeleteBegin(const char* /*directory*/, const char* /*file*/, const void* /*reserved*/,
                                   uint64_t /*reserved*/)
    {
        return Pass();
    }
    virtual bool OnFileDeleteEnd(unsigned long /*result*/) { return Pass(); }
    virtual bool OnFileReadBegin(const char* /*directory*/, const char* /*file*/) { return Pass(); }
    virtual bool OnFileReadEnd(const void* /*data*/, uint64_t /*length*/, unsigned long /*result*/) { return Pass(); }

    virtual bool OnPinVerifyBegin(const char* /*roleName*/) { return Pass(); }
    virtual bool OnPinVerifyEnd(unsigned long /*result*/) { return Pass(); }
    virtual bool OnPinUnverifyBegin(const char* /*roleName*/) { return Pass(); }
    virtual bool OnPinUnverifyEnd(unsigned long /*result*/) { return Pass(); }

private:
    bool Pass()
    {
        m_lastError = 0;
        return true;
    }

    c_ias_card* m_card;
    unsigned long m_lastError = 0;
};

/// For a Begin hook that may stop the operation.
inline void require_ias(bool passed, const CMDNotify& notify) { require_ias(passed, notify.GetLastError()); }
