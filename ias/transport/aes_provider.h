/// Secure messaging with AES, and the static keys that authenticate host and card to each other.
#pragma once

#include "ias/transport/aes.h"
#include "ias/transport/sm_provider.h"

constexpr int kIasKeySets = 3; // numbered from 1

/// The two keys of a key set, or of a session.
struct s_ias_aes_keys
{
    CSecureBytes encryption;
    CSecureBytes mac;
};

class c_ias_aes_provider : public c_ias_sm_provider
{
public:
    // Keys have 16, 24 or 32 bytes; others are refused, and so are other key sets.
    bool set_encryption_key(int key_set, const void* key, uint64_t length);
    bool set_mac_key(int key_set, const void* key, uint64_t length);
    /// Null for a key set that lacks one of its keys.
    const s_ias_aes_keys* get_keys(int key_set) const;

    /// Makes the keys of a session, of `key_length` bytes each, from what host and card have agreed on. The flags stay
    /// as they are. `epoch` is the connection's.
    bool begin_session(const void* agreed, uint64_t length, size_t key_length, unsigned long epoch);
    void end_session() override;

    /// With the session's key, over data that is not part of a command.
    bool make_mac(const void* data, uint64_t length, uint8_t (&mac)[kIasMacLength]) const;

    bool wrap(const s_ias_command& command, CBuffer& frame) override;
    bool unwrap(uint8_t ins, CBuffer& answer) override;

private:
    void count();
    bool crypt(symmetric_direction direction, const void* data, uint64_t length, void* output) const;

    s_ias_aes_keys m_key_sets[kIasKeySets];
    s_ias_aes_keys m_session;
    uint8_t m_counter[kAesBlock] = {}; // grows before each command and each answer
};
