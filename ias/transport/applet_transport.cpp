#include "ias/transport/applet_transport.h"

#include "common/log/log.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr uint8_t kMoreFollows = 0x10; // bit of the class byte
constexpr int kMostParts = 256;        // of one answer, which makes 64 KiB

uint16_t get_status(const CBuffer& answer)
{
    const uint8_t* end = answer.GetData() + answer.GetLength();
    return static_cast<uint16_t>(end[-2] << 8 | end[-1]);
}

bool is_get_selection(const s_ias_command& command)
{
    return command.ins == kGetSelection.ins && command.p1 == kGetSelection.p1 && command.p2 == kGetSelection.p2;
}

/// By its identifier, which is longer than the name of a directory.
bool is_applet_selection(const s_ias_command& command)
{
    constexpr uint64_t kLongestDirectoryName = 8;
    return command.ins == 0xA4 && command.p1 == 0x04 && command.data.size > kLongestDirectoryName;
}

/// Once a directory is selected, its id is looked for in the directory itself. Only the master file is found anywhere.
bool is_found_again(const s_ias_command& selection)
{
    constexpr uint8_t kMasterFile[] = {0x3F, 0x00};
    return selection.p1 != 0x00 || (selection.data.size == sizeof kMasterFile &&
                                    memcmp(selection.data.data, kMasterFile, sizeof kMasterFile) == 0);
}

/// The plain questions. Their answers may get lost on worn contacts, and asking twice does no harm. Nothing belongs
/// here that carries a PIN, writes, or makes or uses a key.
bool is_repeatable(const s_ias_command& command)
{
    if (command.cla != 0 || command.secret || command.data.size > kIasPiece)
        return false;
    switch (command.ins) {
    case 0x20: // VERIFY without data asks for the PIN's state
        return command.p1 == 0x00 && command.data.size == 0;
    case 0x84: // GET CHALLENGE; the last one counts
    case 0xB0: // READ BINARY
    case 0xB1:
    case 0xCA: // GET DATA
    case 0xCB:
        return true;
    case 0xA4: // SELECT
        return is_found_again(command);
    default:
        return false;
    }
}

bool is_refusal(uint16_t status) { return status != kStatusOk && (status < 0x6100 || status > 0x63FF); }

/// What the card gets without secure messaging.
CBuffer make_frame(const s_ias_command& command, bool t1)
{
    const uint8_t header[] = {command.cla, command.ins, command.p1, command.p2};
    CBuffer frame(header, sizeof header, true);
    if (command.data.size > 0) {
        frame.AppendByte(static_cast<uint8_t>(command.data.size));
        frame.Append(command.data.data, command.data.size);
    }
    // With T=0 a command either brings data or takes some.
    if (command.le != kNoLe && (t1 || (command.data.size == 0 && command.le != kLeOfStatus)))
        frame.AppendByte(command.le == kLeOfStatus ? 0 : static_cast<uint8_t>(command.le));
    return frame;
}

} // namespace

bool c_ias_applet_transport::send(const char* name, const s_ias_command& command, CBuffer* answer)
{
    if (name != nullptr)
        LogEnter("c_ias_applet::%s(%.2X%.2X%.2X%.2X,[%lu])\n", name, command.cla, command.ins, command.p1, command.p2,
                 command.data.size);
    m_last_sw = 0;
    CBuffer received;
    finish(get_answer(command, received));
    if (answer != nullptr)
        answer->Set(received);
    if (name != nullptr)
        LogLeave("c_ias_applet::%s( 0x%.4x,[%lu] )\n", name, m_last_sw, received.GetLength());
    return m_last_error == 0;
}

bool c_ias_applet_transport::find_file(const c_ias_file_place& file, CBuffer& content)
{
    m_known_answers.set_epoch(m_connection->GetEpoch());
    return m_apdu_logger == nullptr && m_known_answers.find_file(file, content);
}

bool c_ias_applet_transport::is_session_lost() const
{
    if (is_protecting())
        return m_connection == nullptr || m_sm_provider->get_epoch() != m_connection->GetEpoch();
    return m_sm_provider != nullptr && m_sm_provider->is_lost();
}

unsigned long c_ias_applet_transport::get_answer(const s_ias_command& command, CBuffer& answer)
{
    if (m_channel == nullptr || m_connection == nullptr)
        return kScardInvalidHandle;
    if (command.data.data == nullptr && command.data.size > 0)
        return kScardInvalidValue;
    if (is_protecting() && is_session_lost())
        end_session("another program may have used the card");
    if (command.secret && is_session_lost())
        return kScardCommError;

    const unsigned long epoch = m_connection->GetEpoch();
    m_known_answers.set_epoch(epoch);
    // An observer is to see what the card itself says.
    if (m_apdu_logger == nullptr && m_known_answers.find(command, &m_last_sw, answer))
        return get_status_error(m_last_sw);
    const unsigned long error = send_links(command, answer);
    // After a reset it is another applet that has answered.
    m_known_answers.learn(command, m_connection->GetEpoch() == epoch ? m_last_sw : 0, answer, is_protecting());
    return error;
}

unsigned long c_ias_applet_transport::send_links(const s_ias_command& command, CBuffer& answer)
{
    // A card that has left the command before unanswered, too, would only keep the caller waiting for longer.
    const bool may_repeat = !m_is_silent && !is_protecting() && is_repeatable(command);
    const unsigned long epoch = m_connection->GetEpoch();
    unsigned long error = send_once(command, answer);
    if (may_repeat && error == kScardCommError && m_last_sw == 0 && m_channel->GetLastError() == kScardNotTransacted &&
        is_still_selected(command) && m_connection->GetEpoch() == epoch) {
        LogPrint(LOG_WARNING, "An answer got lost: the card is asked once more.\n");
        error = send_once(command, answer);
    }
    if (is_applet_selection(command))
        m_selection.Clear();
    else if (error == 0 && is_get_selection(command))
        m_selection = answer;
    return error;
}

/// For a command whose answer got lost. After a reset another applet would answer it.
bool c_ias_applet_transport::is_still_selected(const s_ias_command& command)
{
    if (is_applet_selection(command) || is_get_selection(command)) // the caller doesn't count on an applet
        return true;
    CBuffer now;
    const bool is_told = send_once(kGetSelection, now) == 0;
    m_last_sw = 0;
    const uint64_t length = m_selection.GetLength();
    return is_told &&
           (length == 0 || (now.GetLength() == length && memcmp(now.GetData(), m_selection.GetData(), length) == 0));
}

unsigned long c_ias_applet_transport::send_once(const s_ias_command& command, CBuffer& answer)
{
    s_ias_command link = command;
    for (uint64_t sent = 0;; sent += kIasPiece) {
        const bool last = command.data.size - sent <= kIasPiece;
        link.cla = last ? command.cla : command.cla | kMoreFollows;
        link.le = last ? command.le : kNoLe;
        link.data = {static_cast<const uint8_t*>(command.data.data) + sent,
                     last ? command.data.size - sent : kIasPiece};
        const unsigned long error = send_link(link, answer);
        if (last || error != 0)
            return error;
    }
}

unsigned long c_ias_applet_transport::send_link(const s_ias_command& link, CBuffer& answer)
{
    const bool t1 = m_connection->GetProtocol() == CHANNEL_PROTOCOL_T1;
    const bool is_protected = is_protecting();
    m_last_sw = 0;
    CBuffer frame;
    if (!is_protected) {
        frame = make_frame(link, t1);
    } else if (!m_sm_provider->wrap(link, frame)) {
        end_session("there are no keys for it");
        return kScardUnexpected;
    } else if (t1) {
        frame.AppendByte(0);
    }

    bool received = exchange(frame, answer);
    if (received && !is_protected && get_status(answer) >> 8 == 0x6C) { // the card tells how much there is
        s_ias_command again = link;
        again.le = get_status(answer) & 0xFF;
        received = exchange(make_frame(again, t1), answer);
    }
    m_is_silent = !received;
    if (!received) {
        answer.Clear();
        if (is_protected)
            end_session("an answer got lost");
        return kScardCommError;
    }

    m_last_sw = get_status(answer);
    if (is_protected && !unprotect(link.ins, answer)) {
        m_last_sw = 0; // nobody may go by it
        return kScardUnexpected;
    }
    if (m_apdu_logger != nullptr) {
        const s_ias_command header{link.cla, link.ins, link.p1, link.p2};
        m_apdu_logger->record(make_frame(link.secret ? header : link, t1), answer);
    }
    answer.Resize(answer.GetLength() - kStatusSize);
    return get_status_error(m_last_sw);
}

/// Sends a frame and collects all parts of the answer in front of the last status word.
bool c_ias_applet_transport::exchange(const CBuffer& frame, CBuffer& answer)
{
    answer.Clear();
    if (!m_channel->Transmit(m_connection, frame, answer) || answer.GetLength() < kStatusSize)
        return false;
    for (int parts = 1; get_status(answer) >> 8 == 0x61; ++parts) {
        const uint8_t get_response[] = {0x00, 0xC0, 0x00, 0x00, static_cast<uint8_t>(get_status(answer))};
        CBuffer part;
        if (!m_channel->Transmit(m_connection, CBuffer(get_response, sizeof get_response, false), part) ||
            part.GetLength() < kStatusSize)
            return false;
        // A card that promises more and never gives it would keep us here.
        if ((part.GetLength() == kStatusSize && get_status(part) >> 8 == 0x61) || parts == kMostParts)
            return false;
        answer.Resize(answer.GetLength() - kStatusSize);
        answer.Append(part.GetData(), part.GetLength());
    }
    return true;
}

/// A card that has lost the session refuses in plain. Nothing else may come so.
bool c_ias_applet_transport::unprotect(uint8_t ins, CBuffer& answer)
{
    if (answer.GetLength() == kStatusSize && is_refusal(m_last_sw)) {
        end_session("the card answers in plain");
        return true;
    }
    if (m_sm_provider->unwrap(ins, answer))
        return true;
    end_session("the answer is not the card's");
    answer.Clear();
    return false;
}

void c_ias_applet_transport::end_session(const char* reason)
{
    LogPrint(LOG_WARNING, "Secure messaging ends: %s.\n", reason);
    m_sm_provider->end_session();
    m_known_answers.doubt_verified_pins();
}
