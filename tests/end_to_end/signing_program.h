/// A program that signs with the card in a reader, straight through the card layers.
#pragma once

#include "crypto/keys/ecc_key.h"
#include "deployment_keys.h"
#include "ias/card/ias_card.h"
#include "ias/transport/aes_provider.h"

#include <cstring>
#include <memory>
#include <string>

/// The operations throw c_ias_exception. Each holds the card for itself and counts on nothing that was before: other
/// programs use the card too.
class SigningProgram
{
public:
    // Takes over the connection but only refers to the channel, which has to outlive this object.
    // The keys get number 1, the number that mutual_authenticate is later called with.
    SigningProgram(CChannel& channel, std::unique_ptr<CCardConnection> connection)
        : m_channel(channel), m_connection(std::move(connection))
    {
        m_provider.set_encryption_key(1, deployment::kCardEncryptionKey, sizeof deployment::kCardEncryptionKey);
        m_provider.set_mac_key(1, deployment::kCardMacKey, sizeof deployment::kCardMacKey);
        m_applet.set_sm_provider(&m_provider);
    }
    ~SigningProgram() { m_channel.Disconnect(m_connection.get(), CHANNEL_CARD_LEAVE); }

    std::string readSerialNumber()
    {
        // The lock is held to the end of the operation, so no other program can come between the
        // steps that build on each other.
        const CChannelLocker lock(&m_channel, m_connection.get());
        beginSession();
        CBuffer content;
        uint16_t id = 0;
        m_card.get_layout_file_id(kLayoutCardId, &id);
        require_ias(m_applet.read_binary(id, 8, 8, content), m_applet);
        // The eight bytes become sixteen hex digits; 60 31 00 00 00 01 00 01, for example, gives
        // "6031000000010001".
        content.ToHexText();
        return reinterpret_cast<const char*>(content.GetData());
    }

    void makeKey()
    {
        const CChannelLocker lock(&m_channel, m_connection.get());
        beginSession();
        logIn();
        // This object names the key to generate by its reference and purpose. sign() uses the same
        // two to find it.
        c_ias_applet_key_ecc key = findKey();
        require_ias(m_applet.generate_key_pair(key), m_applet);
    }

    void sign(const std::string& message)
    {
        const CChannelLocker lock(&m_channel, m_connection.get());
        beginSession();
        logIn();
        c_ias_crt_dst use;
        use.set_byte(kCrtAlgorithm, 0x44); // ECDSA with SHA-256
        use.set_byte(kCrtKeyReference, kKey);
        uint8_t hash[32];
        CSHA256(message.data(), message.size()).GetResult(hash, DIGEST_FORMAT_RAW);
        uint8_t signature[64];
        // The order matters: first the algorithm and the key are set, then the hash, and then the
        // card signs. The chain stops at the first failure, so the applet's error belongs to that
        // step. The 64 bytes are the two 32-byte halves of a P-256 signature.
        require_ias(m_applet.mse_set(use) && m_applet.pso_hash_set(hash, sizeof hash) &&
                        m_applet.pso_sign(signature, sizeof signature),
                    m_applet);

        c_ias_applet_key_ecc key = findKey();
        const uint8_t* point = nullptr;
        uint64_t length = 0;
        // The public key is read from the card again, so the check covers the key that the card
        // really holds.
        require_ias(m_applet.get_data(key) && key.get_bytes(kEccPublicPoint, &point, &length), m_applet);
        CECC software;
        // The check is made in software and over the message itself, since the mechanism includes
        // SHA-256. A failure here is no error of the applet, so it gets a code of its own.
        require_ias(software.SetParamString(ECC_P_CURVE_OID, "1.2.840.10045.3.1.7") &&
                        software.SetAttribute(ECC_A_PUBLIC_POINT, point, length) &&
                        software.SetParam(KEY_P_MECHANISM, KEY_MECH_ECDSA | DIGEST_SHA256) &&
                        software.Init(KEY_OP_VERIFY) &&
                        software.Process(message.data(), message.size(), signature, sizeof signature),
                    kNteBadSignature);
    }

private:
    static constexpr uint8_t kKey = 0x4B; // EC, 256 bits

    static c_ias_applet_key_ecc findKey()
    {
        c_ias_applet_key_ecc key;
        key.set_byte(kObjectReference, kKey);
        key.set_int(kKeyPurpose, kPurposeSignatureKey);
        return key;
    }

    // The applet is selected first, as the later steps address it. Protected messages are switched
    // on last, after the mutual authentication that agrees their session keys. Callers have to
    // hold the lock.
    void beginSession()
    {
        constexpr uint8_t kApplet[] = {0xA0, 0x00, 0x00, 0x00, 0x28, 0x80, 0x10, 0x42, 0x02, 0x00};
        require_ias(m_applet.select_file_name(kApplet, sizeof kApplet), m_applet);
        require_ias(m_card.verify_card_signature(), m_card.get_last_error());
        require_ias(m_applet.mutual_authenticate(1), m_applet);
        m_provider.set_flags(kSmOn);
    }

    void logIn()
    {
        // The PIN is padded to a fixed length: 4 digits and 12 bytes of FF make 16.
        require_ias(m_applet.pin_verify(0x81, "1234\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF", 16), m_applet);
    }

    // The order of the members matters: the card is built from the channel and the connection, and
    // the applet is a part of the card.
    CChannel& m_channel;
    const std::unique_ptr<CCardConnection> m_connection;
    c_ias_aes_provider m_provider;
    c_ias_card m_card{&m_channel, m_connection.get()};
    c_ias_applet& m_applet = *m_card.get_applet();
};
