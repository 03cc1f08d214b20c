/// One PIN dialog of a card module.
#pragma once

#include "common/threads/mutex.h"
#include "pinui/ui_pin_manager_core.h"
#include "reader/pinpad.h"

#include <memory>

/// Knows whether the values are typed into the dialog or on the reader's PIN pad. While a dialog takes them, it closes
/// the dialog when the card is pulled.
class CUIPinManager : public CUIPinManagerCore, public CPinPadProcessHandler
{
public:
    using CUIPinManagerCore::CUIPinManagerCore;
    CUIPinManager() = default;
    CUIPinManager(CChannel* channel, CCardConnection* connection, CPinPadDataHandler* dataHandler);
    ~CUIPinManager() override;

    // The reader, for a possible PIN pad, and what makes the card command of its entry.
    using CUIPinManagerCore::InitInterface;
    bool InitInterface(CChannel* channel, CCardConnection* connection);
    bool InitInterface(CPinPadDataHandler* dataHandler);

    bool Final(bool force) override;
    bool OnCancel() override;

    /// Tells the dialog how the entry on the PIN pad goes.
    void PinPadProcessEvent(unsigned long event, unsigned long value) override;

protected:
    uint64_t PrepareEntry(uint64_t operationWord) override;
    void DropEntry() override;
    uint64_t RunEntry(CUIPinProvider* provider, int* result) override;

private:
    uint64_t PreparePad(uint64_t operationWord);

    CChannel* m_channel = nullptr;
    CCardConnection* m_connection = nullptr;
    CPinPadDataHandler* m_dataHandler = nullptr;
    CTMutex m_padLock;              // for OnCancel, which comes from another thread
    std::unique_ptr<CPinPad> m_pad; // only when the reader is a PIN pad
};
