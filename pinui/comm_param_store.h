/// The settings of a local socket channel, and why its last operation failed.
#pragma once

#include "common/attributes/attribute_store.h"
#include "common/last_error.h"

#include <cstdint>

// Parameters of a client and of a server.
constexpr uint64_t COMM_PARAM_CLIENT_PATH = 1;    // text: the channel to connect to
constexpr uint64_t COMM_PARAM_CLIENT_TIMEOUT = 2; // number: milliseconds for connecting
constexpr uint64_t COMM_PARAM_SERVER_PATH = 10;   // text: the channel to serve

class CCommParamStore : public CLastError
{
public:
    virtual ~CCommParamStore() = default;

    CAttribute* FindParam(uint64_t id) const { return m_params.Find(id); }
    bool SetParamLong(uint64_t id, uint64_t value) { return m_params.SetULong(id, value); }
    bool SetParamString(uint64_t id, const char* text) { return m_params.SetString(id, text); }
    uint64_t GetParamLong(uint64_t id, bool* found = nullptr) const { return m_params.GetULong(id, found); }
    const char* GetParamString(uint64_t id, bool* found = nullptr) const { return m_params.GetString(id, found); }

protected:
    CCommParamStore() = default;

private:
    CAttributeStore m_params;
};
