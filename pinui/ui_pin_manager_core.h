/// The parameters of one PIN dialog, and its course. The PIN-entry program builds on this class; a card module uses
/// CUIPinManager, which adds the reader.
#pragma once

#include "common/attributes/attribute_store.h"
#include "common/last_error.h"
#include "common/threads/mutex.h"
#include "pinui/ui_pin_params.h"

#include <atomic>
#include <cstdint>

class CUIPinProvider;
class CUIToken;

/// Order of use: parameters and bindings, Init, Show, Final; then the entered values are read. Operations are false on
/// failure and leave the reason as last error. Parameters may be used from several threads.
class CUIPinManagerCore : public CLastError
{
public:
    CUIPinManagerCore();
    explicit CUIPinManagerCore(CUIToken* token);
    virtual ~CUIPinManagerCore();

    CUIPinManagerCore(const CUIPinManagerCore&) = delete;
    CUIPinManagerCore& operator=(const CUIPinManagerCore&) = delete;

    // Each parameter takes its own type only (ui_pin_params.def); error 87 otherwise.
    virtual bool SetParam(uint64_t id, uint64_t value);
    virtual bool SetParam(uint64_t id, const char* text); // an empty text reads back as null
    /// Without data: that many zero bytes.
    virtual bool SetParam(uint64_t id, const void* data, uint64_t size);
    /// Stores what came from the other process, by its type and always in this class.
    bool StoreAttribute(const CAttribute& attribute);

    bool RemoveParam(uint64_t id);
    void Clear();

    uint64_t GetParamLong(uint64_t id, bool* found = nullptr) const;
    // These pointers hold until the parameter is set again or removed; where another thread may do that, take a copy.
    // They are null when the parameter is absent.
    CAttribute* FindParam(uint64_t id) const;
    const char* GetParamName(uint64_t id) const;
    const char* GetParamString(uint64_t id, bool* found = nullptr) const;
    const uint8_t* GetParamBinary(uint64_t id, uint64_t* size = nullptr, bool* found = nullptr) const;
    /// Adds a copy to the list; false when the parameter is absent.
    bool CopyParam(uint64_t id, CAttributeStore& list) const;
    /// Copies all parameters.
    bool GetParamList(CAttributeStore& list) const;

    // What checks the entered values. Not while a provider is bound (error 1247).
    bool InitInterface(CUIToken* token);
    bool InitInterface(CUIToken* token, uint64_t role);
    /// At any time; null for none: then every value is accepted here, and the caller checks it afterwards.
    void SetToken(CUIToken* token) { m_token = token; }
    CUIToken* GetToken() const { return m_token; }

    /// Checks the parameters, makes room for the values, and opens and binds the provider.
    [[nodiscard]] virtual bool Init(CUIPinProvider* provider);
    /// Runs the dialog. The result is an EUIPinResult, untouched when there is none.
    [[nodiscard]] virtual bool Show(int* result);
    virtual bool Final(bool force);

    /// The user has confirmed the values that are now in the parameters. False: refused, the dialog stays open.
    virtual bool OnOK();
    virtual bool OnCancel();

protected:
    CUIPinProvider* GetProvider() const { return m_provider; }

    /// Stores a text under any id, parameter or not.
    bool StoreString(uint64_t id, const char* name, const char* text);

    // The steps of Init and Show that depend on who enters the values. Each gives an error number, 0 for success.
    virtual uint64_t PrepareEntry(uint64_t operationWord);
    /// After a failed Init.
    virtual void DropEntry() {}
    virtual uint64_t RunEntry(CUIPinProvider* provider, int* result);

    /// After a refusal, for the open dialog.
    void TellTriesLeft(uint64_t tries);

    /// Makes room for a value: zero bytes up to its maximum size, unless it is that long already.
    uint64_t PrepareValue(uint64_t id, uint64_t maxSizeId, bool required);

private:
    template <typename Set>
    bool StoreParam(uint64_t id, EAttributeType type, const Set& set);
    uint64_t Bind(CUIPinProvider* provider);
    uint64_t CheckOperation(uint64_t operationWord) const;
    bool VerifyValue(CUIToken& token);

    mutable CTMutex m_lock; // for the parameters; held for a single access only
    CAttributeStore m_params;
    std::atomic<CUIToken*> m_token{nullptr};
    std::atomic<uint64_t> m_role{0}; // 0: the operation tells whose value it is
    std::atomic<CUIPinProvider*> m_provider{nullptr};
};
