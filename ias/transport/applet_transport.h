/// How an APDU gets to the card and its answer back: with command chaining, GET RESPONSE and secure messaging.
#pragma once

#include "ias/ias_exception.h"
#include "ias/transport/known_answers.h"
#include "ias/transport/sm_provider.h"
#include "ias/transport/status_word.h"
#include "reader/channel.h"

/// Sees every command and its answer in plain form.
class c_ias_apdu_logger
{
public:
    virtual ~c_ias_apdu_logger() = default;
    /// Of a command with secret data only the header. The answer ends with its status word.
    virtual void record(const CBuffer& command, const CBuffer& answer) = 0;
};

class c_ias_applet_transport
{
public:
    c_ias_applet_transport(CChannel* channel, CCardConnection* connection)
        : m_channel(channel), m_connection(connection)
    {}

    c_ias_applet_transport(const c_ias_applet_transport&) = delete;
    c_ias_applet_transport& operator=(const c_ias_applet_transport&) = delete;

    CChannel* get_channel() const { return m_channel; }
    CCardConnection* get_channel_connection() const { return m_connection; }

    // Neither is owned.
    c_ias_sm_provider* get_sm_provider() const { return m_sm_provider; }
    void set_sm_provider(c_ias_sm_provider* provider) { m_sm_provider = provider; }
    c_ias_apdu_logger* get_apdu_logger() const { return m_apdu_logger; }
    void set_apdu_logger(c_ias_apdu_logger* logger) { m_apdu_logger = logger; }

    /// Of the last command; 0 after success.
    unsigned long get_last_error() const { return m_last_error; }
    /// 0 when the last command got no answer, or one that isn't the card's.
    uint16_t get_last_sw() const { return m_last_sw; }

    /// Secure messaging was in use, but its session is gone. Commands with secrets are refused until there is a new
    /// one, or until it is switched off.
    bool is_session_lost() const;

    /// Sends a command; the name is for the log, null for none. True for status 9000. `answer` gets the data without
    /// the status word, whatever the status is. A question that the card has answered in this transaction is not sent
    /// again (c_ias_known_answers).
    bool send(const char* name, const s_ias_command& command, CBuffer* answer = nullptr);

    // The same for whole files that need no PIN to be read (c_ias_known_answers).

    [[nodiscard]] bool find_file(const c_ias_file_place& file, CBuffer& content);
    void learn_file(const c_ias_file_place& file, const CBuffer& content) { m_known_answers.learn_file(file, content); }
    void recall_earlier() { m_known_answers.recall_earlier(); }
    void forget_earlier() { m_known_answers.forget_earlier(); }

    /// When another applet turns out to have been selected, and may have answered.
    void forget_pin_states() { m_known_answers.forget_pin_states(); }

protected:
    ~c_ias_applet_transport() = default;

    bool is_protecting() const { return m_sm_provider != nullptr && m_sm_provider->get_flags() != kSmOff; }

    void forget_pin_state(uint8_t reference) { m_known_answers.forget_pin_state(reference); }

    // End an operation; they return whether it succeeded.
    bool refuse(unsigned long error) // before anything is sent
    {
        m_last_sw = 0;
        return finish(error);
    }
    bool finish(unsigned long error)
    {
        m_last_error = error;
        return error == 0;
    }
    bool check(bool good, unsigned long error) { return finish(good ? 0 : error); }

private:
    // These return the error.
    unsigned long get_answer(const s_ias_command& command, CBuffer& answer);
    /// Sends a plain question once more when its answer gets lost.
    unsigned long send_links(const s_ias_command& command, CBuffer& answer);
    unsigned long send_once(const s_ias_command& command, CBuffer& answer);
    unsigned long send_link(const s_ias_command& link, CBuffer& answer);

    bool is_still_selected(const s_ias_command& command);
    bool exchange(const CBuffer& frame, CBuffer& answer);
    bool unprotect(uint8_t ins, CBuffer& answer);
    void end_session(const char* reason);

    CChannel* const m_channel;
    CCardConnection* const m_connection;
    c_ias_sm_provider* m_sm_provider = nullptr;
    c_ias_apdu_logger* m_apdu_logger = nullptr;
    c_ias_known_answers m_known_answers;
    CBuffer m_selection;      // what the card has last told of the applet's; empty when that is out of date
    bool m_is_silent = false; // the last command got no answer
    unsigned long m_last_error = 0;
    uint16_t m_last_sw = 0;
};

/// For a command that the caller can't go on without.
inline void require_ias(bool done, const c_ias_applet_transport& applet) { require_ias(done, applet.get_last_error()); }
