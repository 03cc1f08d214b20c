/// PIN entry on the reader's own keypad (PC/SC part 10): the PIN never passes through the computer.
#pragma once

#include "reader/channel.h"

#include <memory>
#include <string>
#include <vector>

// An operation: its code in the low 16 bits, and flags.
constexpr unsigned long PINPAD_OP_MODIFY_NEW = 0x1001; // asks for the new value only
constexpr unsigned long PINPAD_OP_VERIFY = 0x1002;
constexpr unsigned long PINPAD_OP_MODIFY = 0x1003;
constexpr unsigned long PINPAD_OP_UNBLOCK = 0x1004;
constexpr unsigned long PINPAD_OP_FLAG_PUK = 0x80000000;
constexpr unsigned long PINPAD_OP_FLAG_SIGNATURE_PIN = 0x02000000;
constexpr unsigned long PINPAD_OP_FLAG_NO_RETRY = 0x01000000;

// Events of a running entry, with their values.
constexpr unsigned long PINPAD_EVENT_START = 0x3001;   // entries that the reader will ask for
constexpr unsigned long PINPAD_EVENT_END = 0x3002;     // entries completed
constexpr unsigned long PINPAD_EVENT_STATUS = 0x3003;  // the outcome
constexpr unsigned long PINPAD_EVENT_RETRIES = 0x3004; // tries left
constexpr unsigned long PINPAD_EVENT_KEY = 0x3005;     // the key, and above its 16 bits the index of the entry

constexpr unsigned long PINPAD_KEY_CORRECTION = 0x08;
constexpr unsigned long PINPAD_KEY_CLEAR = 0x0A;
constexpr unsigned long PINPAD_KEY_VALIDATION = 0x0D;
constexpr unsigned long PINPAD_KEY_CANCEL = 0x1B;
constexpr unsigned long PINPAD_KEY_DIGIT = 0x2B;
constexpr unsigned long PINPAD_KEY_TIMEOUT = 0x40;

constexpr unsigned long PINPAD_CAP_CAN_ABORT = 0x2001;
constexpr unsigned long PINPAD_CAP_HAS_DISPLAY = 0x2002;
constexpr unsigned long PINPAD_CAP_KEY_PRESSED_NOTIFY = 0x2003;
constexpr unsigned long PINPAD_CAP_ESCAPE_APDU = 0x2099; // speaks through pseudo commands, not controls

// How an entry ended.
constexpr int PINPAD_RESULT_NONE = -1;
constexpr int PINPAD_RESULT_OK = 0;
constexpr int PINPAD_RESULT_TIMEOUT = 1;
constexpr int PINPAD_RESULT_CANCEL = 2;
constexpr int PINPAD_RESULT_NEW_VALUES_DIFFER = 3;
constexpr int PINPAD_RESULT_BAD_LENGTH = 4;
constexpr int PINPAD_RESULT_WRONG_PIN = 5; // two or more tries left
constexpr int PINPAD_RESULT_WRONG_PIN_ONE_LEFT = 6;
constexpr int PINPAD_RESULT_LOCKED = 7;

/// Knows the card command that the reader completes with the PIN.
class CPinPadDataHandler
{
public:
    virtual ~CPinPadDataHandler() = default;

    /// The length of the card command; 0 refuses the operation.
    virtual unsigned long PinPadDataInit(unsigned long operation) = 0;

    /// Fills a PIN_VERIFY_STRUCTURE (PINPAD_OP_VERIFY) or PIN_MODIFY_STRUCTURE of <PCSC/reader.h>, which comes preset.
    /// `size` counts the card command in it. A command shorter than announced lowers ulDataLength.
    /// The result is 0 or an error number.
    virtual unsigned long PinPadDataModify(unsigned long operation, void* structure, unsigned long size) = 0;

    /// Takes the card's answer once the card has accepted. Runs on the entry thread.
    virtual void PinPadDataFinal(unsigned long operation, const void* data, unsigned long length) = 0;
};

/// Decides which readers may be used as a PIN pad.
class CPinPadConfig
{
public:
    virtual ~CPinPadConfig() = default;
    virtual bool IsSpeEnabled(const char* readerName) = 0;
};

/// Follows a running entry. Called on the entry thread.
class CPinPadProcessHandler
{
public:
    virtual ~CPinPadProcessHandler() = default;
    virtual void PinPadProcessEvent(unsigned long event, unsigned long value) = 0;
};

/// Features by their FEATURE_ numbers of <PCSC/reader.h>, with the control code of each; 0 where the reader lacks it.
constexpr unsigned long kPinPadFeatureCount = 20;

/// The PIN pad of one reader: Init prepares an entry, Do starts it on a thread of its own, Final waits for its end.
/// Cancel and IsActive may be called from any thread. Errors are those of the channel or the data handler, or
/// the pad's own: kErrorObjectAlreadyExists while an entry runs, kErrorObjectNotFound when none was started.
class CPinPad : public CLastError
{
public:
    /// Reads the reader's features; GetLastError tells how that went.
    CPinPad(CChannel* channel, CCardConnection* connection);
    /// The same with a connection of the pad's own. A reader without a card is connected again by Do.
    CPinPad(CChannel* channel, const std::string& readerName);
    /// Stops a running entry.
    ~CPinPad();

    CPinPad(const CPinPad&) = delete;
    CPinPad& operator=(const CPinPad&) = delete;

    /// Whether the reader can be used as a PIN pad. The configuration may be null.
    static bool CheckPinPad(CChannel* channel, CCardConnection* connection, CPinPadConfig* config);
    /// 0 or an error number. Without a table only `count` is set, to kPinPadFeatureCount.
    static unsigned long getFeatures(CChannel* channel, CCardConnection* connection, uint32_t* table,
                                     unsigned long* count);

    bool IsPinPad(CPinPadConfig* config);
    bool HasCapability(unsigned long id) const;

    [[nodiscard]] bool Init(unsigned long operation, CPinPadDataHandler* dataHandler);
    /// The handler may be null.
    [[nodiscard]] bool Do(CPinPadProcessHandler* processHandler);
    bool IsActive() const;
    /// Asks the entry to stop. A reader that was asked for the whole entry at once finishes it first.
    void Cancel();
    /// Waits without limit. `force` cancels the entry, too.
    bool Final(int* outcome, bool force);

    /// The structure for an application that drives the reader itself; it stays the pad's. Null on failure.
    uint8_t* GetDataExternalCall(unsigned long operation, CPinPadDataHandler* dataHandler, unsigned long* size);

private:
    class CPinPadThread;

    bool Connect(unsigned long share);
    void Disconnect();
    void ReadFeatures();
    bool HasFeatures(std::initializer_list<int> features) const;
    bool IsVerify() const;
    unsigned long Prepare(unsigned long operation, CPinPadDataHandler* dataHandler);
    unsigned long FillStructure();
    unsigned long Start(CPinPadProcessHandler* processHandler);

    CChannel* const m_channel;
    CCardConnection* m_connection;
    std::unique_ptr<CCardConnection> m_ownConnection; // the same, when the pad has made it
    const std::string m_readerName;
    std::vector<uint32_t> m_features; // empty when there was no reader to ask

    // The entry.
    unsigned long m_operation = 0;
    CPinPadDataHandler* m_dataHandler = nullptr;
    CBuffer m_structure;
    bool m_started = false; // from Do to Final
    std::unique_ptr<CPinPadThread> m_thread;
};
