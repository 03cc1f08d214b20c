/// The root of all software keys: what a PKCS#11 operation holds while it runs.
#pragma once

#include <cstdint>

enum key_context_kind : uint64_t
{
    KEY_CTX_T_NONE = 0,
    KEY_CTX_T_ASYMETRIC = 1,
    KEY_CTX_T_SYMETRIC = 2,
};

/// What `GetLastError` tells. The values are those of PKCS#11, so that a token can pass them on.
enum key_error : uint64_t
{
    KEY_OK = 0x00,
    KEY_HOST_MEMORY = 0x02,
    KEY_GENERAL_ERROR = 0x05,
    KEY_FUNCTION_FAILED = 0x06,
    KEY_ARGUMENTS_BAD = 0x07,
    KEY_ATTRIBUTE_TYPE_INVALID = 0x12,
    KEY_DATA_INVALID = 0x20,
    KEY_DATA_LEN_RANGE = 0x21,
    KEY_ENCRYPTED_DATA_INVALID = 0x40,
    KEY_FUNCTION_NOT_SUPPORTED = 0x54,
    KEY_SIZE_RANGE = 0x62,
    KEY_TYPE_INCONSISTENT = 0x63,
    KEY_MECHANISM_INVALID = 0x70,
    KEY_MECHANISM_PARAM_INVALID = 0x71,
    KEY_OPERATION_NOT_INITIALIZED = 0x91,
    KEY_SIGNATURE_INVALID = 0xC0,
    KEY_SIGNATURE_LEN_RANGE = 0xC1,
};

/// Operations return false when they fail, and leave the reason in `GetLastError`. Nothing is thrown or logged.
/// An output length is the room on the way in and the need on the way out; without a buffer, only the need is told.
class CKeyContext
{
public:
    CKeyContext() = default;
    virtual ~CKeyContext() = default;
    CKeyContext(const CKeyContext&) = delete;
    CKeyContext& operator=(const CKeyContext&) = delete;

    // Attributes are byte strings, parameters are numbers; each class names its own.
    virtual bool SetAttribute(uint64_t id, const void* bytes, uint64_t length);
    virtual bool GetAttribute(uint64_t id, void* buffer, uint64_t* length);
    virtual bool SetParam(uint64_t id, uint64_t value);
    virtual bool GetParam(uint64_t id, uint64_t* value);

    bool IsType(uint64_t kind) const { return m_kind == kind; }
    uint64_t GetLastError() const { return m_lastError; }

    /// The owner's; the key never looks at it.
    void SetUserData(void* data) { m_userData = data; }
    void* GetUserData() const { return m_userData; }

protected:
    explicit CKeyContext(key_context_kind kind) : m_kind(kind) {}

    /// Stores the code and tells whether it means success.
    bool Report(uint64_t code)
    {
        m_lastError = code;
        return code == KEY_OK;
    }
    // The rules for output lengths: the first tells the need and whether there is room, the second also copies.
    bool ReportNeed(uint64_t need, const void* buffer, uint64_t* length);
    bool ReportValue(const void* value, uint64_t valueLength, void* buffer, uint64_t* length);

private:
    uint64_t m_kind = KEY_CTX_T_NONE;
    void* m_userData = nullptr;
    uint64_t m_lastError = KEY_OK;
};
