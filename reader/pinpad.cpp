/*
 * Takes a PIN entry through three stages: Init has the data handler fill a structure, Do adapts it
 * to the reader and hands it to the entry thread, and Final waits for that thread and drops the
 * structure. The feature table read by the constructors decides which operations are accepted.
 * While m_started is set, the thread works with the structure, operation, handler and connection,
 * so Init and Do turn callers away until Final. GetDataExternalCall gives out the finished
 * structure without starting a thread.
 */
#include "reader/pinpad.h"

#include "common/log/log.h"
#include "reader/pinpad_readers.h"
#include "reader/pinpad_thread.h"

#include <PCSC/reader.h>
#include <algorithm>
#include <cstring>

namespace {

constexpr uint8_t kEntryTime = 40; // seconds
constexpr uint8_t kAsciiFromFirstByte = 0x82;
constexpr uint8_t kEndsWithEnter = 2;
constexpr uint16_t kEnglish = 0x0409;

/// What both structures have in common.
template <typename Structure>
void Preset(Structure& structure, uint8_t messages, uint32_t commandLength)
{
    structure.bTimerOut = kEntryTime;
    structure.bTimerOut2 = kEntryTime;
    structure.bmFormatString = kAsciiFromFirstByte;
    structure.bEntryValidationCondition = kEndsWithEnter;
    structure.bNumberMessage = messages;
    structure.wLangId = kEnglish;
    structure.ulDataLength = commandLength;
}

void WarnOfUnusual(unsigned long operation, const PIN_MODIFY_STRUCTURE& structure)
{
    if (structure.bInsertionOffsetOld != structure.bInsertionOffsetNew)
        LogPrint(LOG_WARNING, "bInsertionOffsetOld(%d)!=bInsertionOffsetNew(%d)\n", structure.bInsertionOffsetOld,
                 structure.bInsertionOffsetNew);
    const int usual = operation == PINPAD_OP_MODIFY_NEW ? 1 : 3;
    if (structure.bConfirmPIN != usual)
        LogPrint(LOG_WARNING, "bConfirmPIN(%d)!=%d)\n", structure.bConfirmPIN, usual);
    if (structure.bNumberMessage != usual)
        LogPrint(LOG_WARNING, "bNumberMessage(%d)!=%d)\n", structure.bNumberMessage, usual);
}

} // namespace

// The caller's connection is borrowed: m_ownConnection stays null, so Disconnect leaves it open,
// and it must outlive the pad. After an invalid argument the feature table stays empty, which
// makes Init and IsPinPad refuse.
CPinPad::CPinPad(CChannel* channel, CCardConnection* connection)
    : m_channel(channel), m_connection(connection),
      m_readerName(connection != nullptr ? connection->GetReaderName() : ""),
      m_thread(std::make_unique<CPinPadThread>(*this))
{
    LogEnter("CPinPad::CPinPad(%p,%p)\n", static_cast<void*>(channel), static_cast<void*>(connection));
    if (channel == nullptr || connection == nullptr || channel->GetType() != CHANNEL_TYPE_PCSC)
        Report(kErrorInvalidParameter);
    else
        ReadFeatures();
    LogLeave("CPinPad::CPinPad( )\n");
}

CPinPad::CPinPad(CChannel* channel, const std::string& readerName)
    : m_channel(channel), m_connection(nullptr), m_readerName(readerName),
      m_thread(std::make_unique<CPinPadThread>(*this))
{
    LogEnter("CPinPad::CPinPad(%p,%s)\n", static_cast<void*>(channel), readerName.c_str());
    if (channel == nullptr || channel->GetType() != CHANNEL_TYPE_PCSC) {
        Report(kErrorInvalidParameter);
    } else if (Connect(CHANNEL_SHARE_SHARED)) {
        ReadFeatures();
    } else if (Connect(CHANNEL_SHARE_DIRECT)) { // There is no card, but the reader can still be asked.
        ReadFeatures();
        // The direct connection served only for reading the features. Dropping it leaves
        // m_connection null, which tells Start to connect again in shared mode.
        Disconnect();
    } else {
        Report(channel->GetLastError());
    }
    LogLeave("CPinPad::CPinPad( )\n");
}

CPinPad::~CPinPad()
{
    LogEnter("CPinPad::~CPinPad()\n");
    // The thread uses the connection and this object, so it must have ended before either goes.
    // Without the request, the wait could last until the user finishes.
    Cancel();
    m_thread->Wait(kWaitForever);
    Disconnect();
    LogLeave("CPinPad::~CPinPad( )\n");
}

bool CPinPad::Connect(unsigned long share)
{
    m_ownConnection = m_channel->Connect(m_readerName.c_str(), share, CHANNEL_PROTOCOL_T0 | CHANNEL_PROTOCOL_T1);
    m_connection = m_ownConnection.get();
    return m_connection != nullptr;
}

void CPinPad::Disconnect()
{
    if (m_ownConnection == nullptr)
        return;
    m_channel->Disconnect(m_connection, CHANNEL_CARD_LEAVE);
    m_connection = nullptr;
    m_ownConnection.reset();
}

void CPinPad::ReadFeatures()
{
    // From here the table has all its slots, zeroed by getFeatures even if the reader then fails
    // to answer. An empty table means that no reader was asked, and HasFeatures tests for that
    // before it indexes.
    m_features.resize(kPinPadFeatureCount);
    unsigned long count = kPinPadFeatureCount;
    Report(getFeatures(m_channel, m_connection, m_features.data(), &count));
}

bool CPinPad::CheckPinPad(CChannel* channel, CCardConnection* connection, CPinPadConfig* config)
{
    return CPinPad(channel, connection).IsPinPad(config);
}

bool CPinPad::HasFeatures(std::initializer_list<int> features) const
{
    return !m_features.empty() &&
           std::all_of(features.begin(), features.end(), [this](int feature) { return m_features[feature] != 0; });
}

// Flags above the low 16 bits don't count: 0x80001002 is still PINPAD_OP_VERIFY.
bool CPinPad::IsVerify() const { return (m_operation & 0xFFFF) == PINPAD_OP_VERIFY; }

bool CPinPad::IsPinPad(CPinPadConfig* config)
{
    LogEnter("CPinPad::IsPinPad(%p)\n", static_cast<void*>(config));
    const char* name = m_readerName.c_str();
    // Verifying and modifying must both be possible in the same manner, either step by step with
    // the keys followed or in one call each. Prepare looks only at the operation it was asked for.
    const bool able = HasFeatures({FEATURE_VERIFY_PIN_START, FEATURE_VERIFY_PIN_FINISH, FEATURE_MODIFY_PIN_START,
                                   FEATURE_MODIFY_PIN_FINISH, FEATURE_GET_KEY_PRESSED}) ||
                      HasFeatures({FEATURE_VERIFY_PIN_DIRECT, FEATURE_MODIFY_PIN_DIRECT});
    const bool wanted = config == nullptr || strlen(name) <= 1 || config->IsSpeEnabled(name);
    const bool result = Report(able && wanted ? 0 : kErrorNotSupported);
    LogLeave("CPinPad::IsPinPad( %s )\n", TrueFalse(result));
    return result;
}

bool CPinPad::HasCapability(unsigned long id) const
{
    bool reader = false;
    if (id == PINPAD_CAP_CAN_ABORT)
        reader = HasFeatures({FEATURE_ABORT});
    else if (id == PINPAD_CAP_HAS_DISPLAY)
        reader = HasFeatures({FEATURE_IFD_DISPLAY_PROPERTIES});
    else if (id == PINPAD_CAP_KEY_PRESSED_NOTIFY)
        reader = HasFeatures({FEATURE_GET_KEY_PRESSED});
    return CPinPad_Reader(m_readerName.c_str()).HasFeature(id, reader);
}

bool CPinPad::Init(unsigned long operation, CPinPadDataHandler* dataHandler)
{
    LogEnter("CPinPad::Init(0x%.8lx,%p)\n", operation, static_cast<void*>(dataHandler));
    const unsigned long error = Prepare(operation, dataHandler);
    // A refused preparation leaves no structure that Do could start. While an entry runs, the
    // structure is in use by its thread and has to stay.
    if (error != 0 && error != kErrorObjectAlreadyExists)
        m_structure.Clear();
    const bool result = Report(error);
    LogLeave("CPinPad::Init( %s )\n", TrueFalse(result));
    return result;
}

unsigned long CPinPad::Prepare(unsigned long operation, CPinPadDataHandler* dataHandler)
{
    // This test comes first because the running thread reads m_operation and m_dataHandler, which
    // are overwritten below.
    if (m_started)
        return kErrorObjectAlreadyExists;
    if (m_features.empty())
        return kErrorNotSupported;
    const unsigned long code = operation & 0xFFFF;
    // The four codes are consecutive, 0x1001 to 0x1004. CPinPad_Reader::Modify turns the code into
    // a table index by subtraction, so nothing outside this range may pass.
    if (dataHandler == nullptr || code < PINPAD_OP_MODIFY_NEW || code > PINPAD_OP_UNBLOCK)
        return kErrorInvalidParameter;

    m_operation = operation;
    m_dataHandler = dataHandler;
    const bool able =
        IsVerify() ? HasFeatures({FEATURE_VERIFY_PIN_DIRECT}) ||
                         HasFeatures({FEATURE_VERIFY_PIN_START, FEATURE_VERIFY_PIN_FINISH, FEATURE_GET_KEY_PRESSED})
                   : HasFeatures({FEATURE_MODIFY_PIN_DIRECT}) ||
                         HasFeatures({FEATURE_MODIFY_PIN_START, FEATURE_MODIFY_PIN_FINISH, FEATURE_GET_KEY_PRESSED});
    if (!able)
        return kErrorNotSupported;
    if (CPinPad_Reader(m_readerName.c_str()).IsKnown() && !HasFeatures({FEATURE_IFD_DISPLAY_PROPERTIES})) {
        // The 1 is a mark and no control code; nothing calls the reader with it. It makes
        // ChooseFeatures prefer the single call where there is one, and HasCapability report a
        // display from now on.
        m_features[FEATURE_IFD_DISPLAY_PROPERTIES] = 1;
        LogPrint(LOG_INFO, "Feauture 'FEATURE_IFD_DISPLAY_PROPERTIES' was externally set!\n");
    }
    return FillStructure();
}

// Builds the header and the card command in one buffer. The handler announces a length, then fills
// the command in and may lower ulDataLength: with 13 bytes announced and 5 used, the buffer
// shrinks to the header plus 5. More than announced is an error, because the buffer has no room
// for it.
unsigned long CPinPad::FillStructure()
{
    const unsigned long code = m_operation & 0xFFFF;
    const unsigned long header = IsVerify() ? sizeof(PIN_VERIFY_STRUCTURE) : sizeof(PIN_MODIFY_STRUCTURE);
    const unsigned long announced = m_dataHandler->PinPadDataInit(m_operation);
    if (announced == 0)
        return kErrorInvalidData;
    uint8_t* structure = m_structure.Alloc(header + announced);
    if (structure == nullptr)
        return kErrorNotEnoughMemory;
    std::fill_n(structure, header + announced, uint8_t{0});

    auto* verify = reinterpret_cast<PIN_VERIFY_STRUCTURE*>(structure);
    auto* modify = reinterpret_cast<PIN_MODIFY_STRUCTURE*>(structure);
    if (IsVerify()) {
        Preset(*verify, 1, announced);
    } else {
        // A new value takes two entries, itself and its repetition; the other operations start
        // with three. The entry thread reads this number back as the count of entries to expect.
        Preset(*modify, code == PINPAD_OP_MODIFY_NEW ? 2 : 3, announced);
        modify->bConfirmPIN = code == PINPAD_OP_MODIFY_NEW ? 1 : 3;
    }
    if (const unsigned long error = m_dataHandler->PinPadDataModify(m_operation, structure, header + announced))
        return error;
    if (!IsVerify())
        WarnOfUnusual(code, *modify);

    // The reader refuses a structure that is longer than it says.
    const unsigned long length = IsVerify() ? verify->ulDataLength : modify->ulDataLength;
    if (length > announced)
        return kErrorInvalidData;
    m_structure.Resize(header + length);
    return 0;
}

// Each started entry needs an Init of its own, because Final empties the structure. If Start fails
// for want of a connection, the structure stays and Do can be repeated.
bool CPinPad::Do(CPinPadProcessHandler* processHandler)
{
    LogEnter("CPinPad::Do(%p)\n", static_cast<void*>(processHandler));
    unsigned long error = 0;
    if (m_started)
        error = kErrorObjectAlreadyExists;
    else if (m_structure.GetLength() == 0)
        error = kErrorNotSupported;
    else
        error = Start(processHandler);
    // Success isn't reported here, because the thread may already have set an error that a 0 would
    // erase.
    if (error != 0)
        Report(error);
    LogLeave("CPinPad::Do( %s )\n", TrueFalse(error == 0));
    return error == 0;
}

unsigned long CPinPad::Start(CPinPadProcessHandler* processHandler)
{
    if (m_connection == nullptr && !Connect(CHANNEL_SHARE_SHARED))
        return m_channel->GetLastError();
    std::string name = m_connection->GetReaderModel();
    if (name.empty()) {
        name = m_readerName;
        LogPrint(LOG_WARNING, "Reader name [channel] : %s\n", name.c_str());
    }
    CPinPad_Reader(name.c_str()).Modify(m_operation, m_structure.GetData());

    Report(0); // From here on the entry thread sets the last error.
    // Must be set before Begin: Final only reports an error while this is false, and after a
    // failed Begin it is Final that stops the thread and clears the structure.
    m_started = true;
    const unsigned long error = m_thread->Begin(processHandler);
    if (error != 0)
        Final(nullptr, true);
    return error;
}

bool CPinPad::IsActive() const { return m_thread->IsRunning(); }

void CPinPad::Cancel()
{
    LogEnter("CPinPad::Cancel()\n");
    m_thread->RequestStop();
    LogLeave("CPinPad::Cancel( )\n");
}

bool CPinPad::Final(int* outcome, bool force)
{
    LogEnter("CPinPad::Final(%p,%s)\n", static_cast<void*>(outcome), force ? "FORCE" : "DEFAULT");
    int result = PINPAD_RESULT_NONE;
    const bool started = m_started;
    if (started) {
        if (force)
            m_thread->RequestStop();
        // The thread hands the structure to the reader anew on each try, so it may be cleared only
        // after this wait. The outcome is settled by then, too.
        m_thread->Wait(kWaitForever);
        result = m_thread->GetOutcome();
        m_structure.Clear();
        m_started = false;
    } else {
        Report(kErrorObjectNotFound);
    }
    if (outcome != nullptr)
        *outcome = result;
    LogLeave("CPinPad::Final( %s )\n", TrueFalse(started));
    return started;
}

// Prepares the same structure as Init and Do together, but m_started stays false. A later Init can
// therefore replace or clear the buffer, which ends the use of the pointer returned here.
uint8_t* CPinPad::GetDataExternalCall(unsigned long operation, CPinPadDataHandler* dataHandler, unsigned long* size)
{
    LogEnter("CPinPad::GetDataExternalCall(0x%.8lx,%p,%p)\n", operation, static_cast<void*>(dataHandler),
             static_cast<void*>(size));
    uint8_t* structure = nullptr;
    if (size != nullptr && Init(operation, dataHandler)) {
        structure = m_structure.GetData();
        *size = m_structure.GetLength();
        CPinPad_Reader(m_readerName.c_str()).Modify(operation, structure);
    }
    LogLeave("CPinPad::GetDataExternalCall( %p )\n", static_cast<void*>(structure));
    return structure;
}
