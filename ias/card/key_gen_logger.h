/// The record that a key pair was made inside the card: which card it was, and every command and answer meanwhile.
#pragma once

#include "crypto/asn/asn_reader.h"
#include "ias/transport/applet_transport.h"

#include <vector>

class c_ias_key_gen_logger final : public c_ias_apdu_logger
{
public:
    // What the card is. False for empty input, and for CPLC data that is none.
    bool set_applet_id(const void* data, uint64_t length);
    bool set_card_serial(const void* data, uint64_t length);
    /// The contents of the file "cardid".
    bool set_card_id(const void* data, uint64_t length);
    /// All of it, with its tag.
    bool set_cplc(const void* data, uint64_t length);

    /// From now on it records what the applet that it is attached to sends and receives.
    void enable() { m_enabled = true; }
    void record(const CBuffer& command, const CBuffer& answer) override;

    /// In DER. The size tells how much fits, and receives what is written or, without a buffer, needed.
    bool export_record(void* buffer, uint64_t* size) const;
    /// Into a file that only its owner reads.
    bool save(const char* path) const;

private:
    asn_node_ptr build() const;

    struct s_exchange
    {
        CBuffer command;
        CBuffer answer;
    };

    CBuffer m_applet_id;
    CBuffer m_card_serial;
    CBuffer m_card_id;
    CBuffer m_cplc;
    std::vector<s_exchange> m_exchanges;
    bool m_enabled = false;
};
