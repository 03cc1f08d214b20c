/// Authentication with certificates: the card sees that the terminal may ask for a key's origin, the terminal sees that
/// the card is genuine, and both agree on the keys of a session.
#pragma once

#include "common/bytes/byte_block.h"

class c_ias_aes_provider;
class c_ias_applet;
class c_ias_card;
class c_ias_key_gen_logger;

class c_ias_auth_asym
{
public:
    // None of this is owned. A null logger is no obstacle.
    void set_card(c_ias_card* card) { m_card = card; }
    void set_logger(c_ias_key_gen_logger* logger) { m_logger = logger; }
    /// The terminal's certificate, then its private key; the count is 2.
    void set_credential(const CByteRun* credential, int count);

    /// On success secure messaging runs with the new keys, and the logger records all that follows.
    [[nodiscard]] bool authenticate();
    unsigned long get_last_error() const { return m_last_error; }

private:
    void agree_on_keys(c_ias_applet& applet, c_ias_aes_provider& provider) const;

    c_ias_card* m_card = nullptr;
    c_ias_key_gen_logger* m_logger = nullptr;
    CByteRun m_certificate = {nullptr, 0};
    CByteRun m_private_key = {nullptr, 0};
    unsigned long m_last_error = 0;
};
