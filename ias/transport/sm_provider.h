/// Secure messaging, as the transport of commands sees it.
#pragma once

#include "common/bytes/byte_buffer.h"
#include "ias/transport/card_command.h"

// Any flag protects commands and answers both.
constexpr unsigned long kSmOff = 0;
constexpr unsigned long kSmOn = 0x60;

/// Protects commands and checks answers with the keys of a session. Whoever authenticates begins the session and then
/// sets the flags; without flags everything travels in plain.
class c_ias_sm_provider
{
public:
    virtual ~c_ias_sm_provider() = default;

    unsigned long get_flags() const { return m_flags; }
    void set_flags(unsigned long flags)
    {
        m_flags = flags;
        m_is_lost = false;
    }

    /// A session was in use, and has ended without anybody having set the flags since. No secret is sent meanwhile.
    bool is_lost() const { return m_is_lost; }
    void set_lost()
    {
        end_session();
        m_is_lost = true;
    }

    /// The epoch of the connection in which the session began: in another one the card may have lost it.
    unsigned long get_epoch() const { return m_epoch; }
    /// Forgets the keys, and sets the flags to 0. A session that was in use is lost.
    virtual void end_session()
    {
        m_is_lost = m_is_lost || m_flags != kSmOff;
        m_flags = kSmOff;
    }
    /// Forgets the keys, and lets everything travel in plain again, secrets too.
    void switch_off()
    {
        end_session();
        set_flags(kSmOff);
    }

    /// Makes `frame` the protected command, without an Le at its end. False without a session.
    virtual bool wrap(const s_ias_command& command, CBuffer& frame) = 0;
    /// Replaces the data and status word of an answer by what they protect. False when anything is wrong with them.
    virtual bool unwrap(uint8_t ins, CBuffer& answer) = 0;

protected:
    void set_epoch(unsigned long epoch) { m_epoch = epoch; }

private:
    unsigned long m_flags = kSmOff;
    bool m_is_lost = false;
    unsigned long m_epoch = 0;
};
