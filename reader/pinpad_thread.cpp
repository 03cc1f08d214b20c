/*
 * Runs one PIN entry beside the caller. Begin starts the thread and waits until Entry has read the
 * structure and chosen the features; Entry then holds the channel's lock while RunEntry repeats
 * for as long as the answer allows another try. A try is either one call that returns the card's
 * answer, or a start call, keys polled by FollowKeys and a finishing call. JudgeAnswer turns the
 * status into the outcome, the events and the decision to go on. The pad's structure and
 * connection must stay until the thread has ended.
 */
#include "reader/pinpad_thread.h"

#include "common/log/log.h"
#include "reader/generation.h"
#include "reader/pinpad_features.h"

#include <PCSC/reader.h>
#include <cxxabi.h>
#include <unistd.h>
#include <winscard.h>

namespace {

constexpr uint64_t kStartTimeout = 3000;
constexpr unsigned kKeyInterval = 2000;          // microseconds
constexpr std::chrono::seconds kReaderIsSlow{2}; // A reader may need so long to report its own time-out.

constexpr uint8_t kNoKey = 0;

/// 0 for an answer without one.
unsigned ReadStatus(const CBuffer& answer)
{
    const uint8_t* end = answer.GetData() + answer.GetLength();
    return answer.GetLength() < 2 ? 0 : end[-2] << 8 | end[-1];
}

} // namespace

unsigned long CPinPad::CPinPadThread::Begin(CPinPadProcessHandler* processHandler)
{
    m_processHandler = processHandler;
    m_outcome = PINPAD_RESULT_NONE;
    // Has to come before Start, or it could wipe out the signal of a thread that was quick.
    m_begun.Reset();
    if (!Start())
        return kErrorTooManyThreads;
    return m_begun.Wait(kStartTimeout) == kWaitObtained ? 0 : kErrorInvalidData;
}

uint64_t CPinPad::CPinPadThread::Entry()
{
    try {
        ReadStructure();
        ChooseFeatures();
        LogPrint(LOG_INFO, "PIN range ( %u,%u )\n", m_shortest, m_longest);
        LogPrint(LOG_INFO, "PinPadEvent -> Set\n");
        // Releases Begin, and with it Do, before the user has pressed a key. If the steps above
        // throw, this is never reached and Begin fails by its time-out.
        m_begun.Set();

        CChannelLocker locker(m_pad.m_channel, m_pad.m_connection);
        Report(PINPAD_EVENT_START, m_entries);
        if (locker.IsHeld())
            RunEntries();
        else
            m_pad.Report(m_pad.m_channel->GetLastError());
        Report(PINPAD_EVENT_END, m_entriesDone);
    } catch (const abi::__forced_unwind&) {
        // The GNU C++ library unwinds a cancelled thread with this exception and ends the process
        // if it is swallowed, so it may not fall into the handler below.
        throw;
    } catch (...) {
        m_pad.Report(SCARD_E_UNEXPECTED);
    }
    return 0;
}

void CPinPad::CPinPadThread::ReadStructure()
{
    const auto read = [this](const auto* structure) {
        m_firstKeyTime = std::chrono::seconds(structure->bTimerOut);
        m_nextKeyTime = std::chrono::seconds(structure->bTimerOut2);
        // One field holds both limits, the shortest length in the high byte: 0x040F means 4 to 15
        // digits.
        m_shortest = structure->wPINMaxExtraDigit >> 8;
        m_longest = structure->wPINMaxExtraDigit & 0xFF;
        m_entries = structure->bNumberMessage;
    };
    if (m_pad.IsVerify())
        read(reinterpret_cast<const PIN_VERIFY_STRUCTURE*>(m_pad.m_structure.GetData()));
    else
        read(reinterpret_cast<const PIN_MODIFY_STRUCTURE*>(m_pad.m_structure.GetData()));
}

/// A reader without a display gets the user's keys followed, where it can.
void CPinPad::CPinPadThread::ChooseFeatures()
{
    const bool verify = m_pad.IsVerify();
    const int direct = verify ? FEATURE_VERIFY_PIN_DIRECT : FEATURE_MODIFY_PIN_DIRECT;
    m_startFeature = verify ? FEATURE_VERIFY_PIN_START : FEATURE_MODIFY_PIN_START;
    m_finishFeature = verify ? FEATURE_VERIFY_PIN_FINISH : FEATURE_MODIFY_PIN_FINISH;
    const bool canFollow = m_pad.HasFeatures({m_startFeature, m_finishFeature, FEATURE_GET_KEY_PRESSED});
    // The single call wins if the reader has a display to guide the user, or if following keys is
    // impossible anyway. A finish feature of 0 then tells RunEntry that the first answer is
    // already the card's.
    if (m_pad.HasFeatures({direct}) && (m_pad.HasFeatures({FEATURE_IFD_DISPLAY_PROPERTIES}) || !canFollow)) {
        m_startFeature = direct;
        m_finishFeature = 0;
    }
}

void CPinPad::CPinPadThread::RunEntries()
{
    // Stands if the stop was requested before the first try. A stop between two tries leaves the
    // outcome of the last one, such as a wrong PIN.
    m_outcome = PINPAD_RESULT_CANCEL;
    while (!IsStopRequested() && RunEntry()) {
    }
}

bool CPinPad::CPinPadThread::RunEntry()
{
    m_outcome = PINPAD_RESULT_NONE;
    m_entriesDone = 0;
    bool aborted = false;
    CBuffer answer;
    LogPrint(LOG_INFO, ">>> Feature START [ %s ] <<<\n", GetPinPadFeatureName(m_startFeature));
    bool answered = Call(m_startFeature, m_pad.m_structure, answer);
    if (answered && m_finishFeature != 0) {
        FollowKeys();
        // Missing entries mean that the user, the time or a stop request ended the input. A reader
        // that cannot abort gets the finish call instead, and its answer decides.
        aborted = m_entriesDone < m_entries && m_pad.HasFeatures({FEATURE_ABORT});
        const int stopFeature = aborted ? FEATURE_ABORT : m_finishFeature;
        LogPrint(LOG_INFO, ">>> Feature STOP [ %s ] <<<\n", GetPinPadFeatureName(stopFeature));
        answered = Call(stopFeature, CBuffer(), answer);
    }
    m_pad.m_connection->CardUsedByReader();
    return answered && JudgeAnswer(answer, aborted);
}

/// Returns when all entries are done, or the user or the time ends them.
void CPinPad::CPinPadThread::FollowKeys()
{
    m_digits = 0;
    // With the preset 40 seconds the first key has 42, and each key taken starts the time for the
    // next. The reader's own time-out should come first and arrive as a key.
    m_keyDeadline = Clock::now() + m_firstKeyTime + kReaderIsSlow;
    while (m_entriesDone < m_entries && !IsStopRequested()) {
        usleep(kKeyInterval);
        CBuffer key;
        if (!Call(FEATURE_GET_KEY_PRESSED, CBuffer(), key))
            return;
        if (key.GetLength() != 1) {
            m_pad.Report(kErrorInvalidData);
            return;
        }
        if (key.GetData()[0] != kNoKey) {
            if (!TakeKey(key.GetData()[0]))
                return;
            m_keyDeadline = Clock::now() + m_nextKeyTime + kReaderIsSlow;
        } else if (Clock::now() > m_keyDeadline) {
            LogPrint(LOG_WARNING, "SCardControl SW timeout !\n");
            return;
        }
    }
}

/// False when the key ends everything.
bool CPinPad::CPinPadThread::TakeKey(uint8_t key)
{
    // Composed before the count rises, so the key that completes an entry still carries that
    // entry's index: validating the second one gives 0x1000D.
    const unsigned long event = key | m_entriesDone << 16;
    switch (key) {
    case PINPAD_KEY_DIGIT:
        if (m_digits == m_longest)
            return true; // the reader ignores it
        ++m_digits;
        break;
    case PINPAD_KEY_CORRECTION:
        // Subtracts 0 when there is no digit left, so the count cannot wrap around.
        m_digits -= m_digits > 0;
        break;
    case PINPAD_KEY_CLEAR:
        m_digits = 0;
        break;
    case PINPAD_KEY_VALIDATION:
        m_digits = 0;
        ++m_entriesDone;
        break;
    case PINPAD_KEY_CANCEL:
    case PINPAD_KEY_TIMEOUT:
        Report(PINPAD_EVENT_KEY, event);
        return false;
    default:
        m_pad.Report(kErrorInvalidData);
        return false;
    }
    Report(PINPAD_EVENT_KEY, event);
    return true;
}

bool CPinPad::CPinPadThread::Call(int feature, const CBuffer& in, CBuffer& answer)
{
    // The table entry selects control code or pseudo command, so the feature must be one that the
    // reader has.
    const bool called =
        CallPinPadFeature(m_pad.m_channel, m_pad.m_connection, feature, m_pad.m_features[feature], in, answer);
    if (!called)
        m_pad.Report(m_pad.m_channel->GetLastError());
    return called;
}

bool CPinPad::CPinPadThread::JudgeAnswer(CBuffer& answer, bool aborted)
{
    unsigned status = ReadStatus(answer);
    LogPrint(status == 0x9000 || status >> 8 == 0x61 ? LOG_INFO : LOG_ERROR, ">>> SW = 0x%.2X <<<\n", status);
    // Without this, the 9000 of an abort would pass for an accepted PIN and reach the data
    // handler. As 0x6480 it becomes a cancellation.
    if (aborted && status == 0x9000) // the reader has obeyed; the card has seen no PIN
        status = 0x6480;
    if (status >> 8 == 0x61) { // The answer waits for GET RESPONSE; that to a PIN needs only one.
        // The low byte of the status is the number of bytes waiting: 0x6110 asks for 0x10.
        const uint8_t getResponse[] = {0x00, 0xC0, 0x00, 0x00, static_cast<uint8_t>(status)};
        if (!m_pad.m_channel->Transmit(m_pad.m_connection, CBuffer(getResponse, sizeof getResponse, true), answer)) {
            m_pad.Report(m_pad.m_channel->GetLastError());
            return false;
        }
        status = ReadStatus(answer);
        LogPrint(status == 0x9000 ? LOG_INFO : LOG_ERROR, ">>>GetResponce SW = 0x%.2X <<<\n", status);
    }
    if (status == 0x9000) {
        // Cannot go below zero, since ReadStatus gives 0x9000 only for an answer of at least two
        // bytes.
        const uint64_t length = answer.GetLength() - 2;
        m_pad.m_dataHandler->PinPadDataFinal(m_pad.m_operation, length > 0 ? answer.GetData() : nullptr, length);
    }
    const bool again = JudgeStatus(status);
    // Success has no status event; the handler knows it from an end event with all entries done.
    // The cast keeps PINPAD_RESULT_NONE, which is -1, within 32 bits.
    if (m_outcome != PINPAD_RESULT_OK)
        Report(PINPAD_EVENT_STATUS, static_cast<uint32_t>(m_outcome));
    return again;
}

bool CPinPad::CPinPadThread::JudgeStatus(unsigned status)
{
    // With readsIsoTries set, 0x63C2 means 2 tries left; otherwise the whole low byte counts, as
    // in 0x6302. The result of this method says whether the user is asked again.
    if (status >> 8 == 0x63)
        return JudgeTries(kReaderGeneration.readsIsoTries && (status & 0xF0) == 0xC0 ? status & 0x0F : status & 0xFF);
    if (status == 0x6983 && kReaderGeneration.readsIsoBlocked) {
        m_outcome = PINPAD_RESULT_LOCKED;
        return false;
    }
    switch (status) {
    case 0x9000:
        m_outcome = PINPAD_RESULT_OK;
        // In a single call no keys are followed and the count would still be 0, so success sets it
        // for the end event.
        m_entriesDone = m_entries;
        return false;
    case 0x6400:
        m_outcome = PINPAD_RESULT_TIMEOUT;
        return false;
    case 0x6401:
    case 0x6480:
        m_outcome = PINPAD_RESULT_CANCEL;
        return false;
    case 0x6402:
        m_outcome = PINPAD_RESULT_NEW_VALUES_DIFFER;
        return true;
    case 0x6403:
        m_outcome = PINPAD_RESULT_BAD_LENGTH;
        return true;
    default:
        // The outcome stays PINPAD_RESULT_NONE here, and the last error tells the reason. An
        // answer too short for a status arrives as 0 and ends here, too.
        m_pad.Report(status == 0x6B80 ? kErrorInvalidParameter : SCARD_E_UNEXPECTED);
        return false;
    }
}

bool CPinPad::CPinPadThread::JudgeTries(unsigned tries)
{
    m_outcome = tries == 0   ? PINPAD_RESULT_LOCKED
                : tries == 1 ? PINPAD_RESULT_WRONG_PIN_ONE_LEFT
                             : PINPAD_RESULT_WRONG_PIN;
    Report(PINPAD_EVENT_RETRIES, tries);
    // Another try needs one left on the card and an operation without the no-retry flag.
    return tries > 0 && !(m_pad.m_operation & PINPAD_OP_FLAG_NO_RETRY);
}

void CPinPad::CPinPadThread::Report(unsigned long event, unsigned long value) const
{
    if (m_processHandler != nullptr)
        m_processHandler->PinPadProcessEvent(event, value);
}
