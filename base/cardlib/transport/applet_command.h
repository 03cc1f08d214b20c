/// How the library's own operations build their commands and send them.
#pragma once

#include "base/cardlib/transport/card_context.h"
#include "base/cardlib/transport/status_tables.h"
#include "common/bytes/byte_block.h"
#include "common/bytes/secure_bytes.h"

namespace cardlib {

struct command_header
{
    command_header(unsigned ins, unsigned p1, unsigned p2, uint8_t classByte = kAppletClass)
        : bytes{classByte, static_cast<uint8_t>(ins), static_cast<uint8_t>(p1), static_cast<uint8_t>(p2)}
    {}

    uint8_t bytes[kApduHeaderLength];
};

/// The runs of a data field, one behind the other.
using command_data = std::initializer_list<CByteRun>;

// How a command travels; the bits can be combined.
constexpr unsigned kPlain = 0;
constexpr unsigned kWithLe = 1;
constexpr unsigned kSecured = 2;

/// The longest data field that still fits a short APDU when it is enciphered and has a MAC.
constexpr size_t kLongestSecuredData = 239;

constexpr unsigned SecuredIf(bool secure) { return secure ? kSecured : kPlain; }

/// Fills the command area with header, Lc and data; SCARD_E_INVALID_VALUE when that is no short APDU.
[[nodiscard]] BKMD_RESULT BuildCommand(BKMD_TRANSPORT& transport, const command_header& header, command_data data);

// These tell whether the exchange worked. The status word is for the caller to check.

/// Without data the fifth byte is 00.
[[nodiscard]] BKMD_RESULT Send(BKMD_CARD_DATA& card, const command_header& header, command_data data,
                               unsigned manner = kPlain);
/// A command of four bytes.
[[nodiscard]] BKMD_RESULT SendHeader(BKMD_CARD_DATA& card, const command_header& header, unsigned manner = kPlain);
/// A command of five bytes that asks for this many; 256 travels as 00.
[[nodiscard]] BKMD_RESULT SendRequest(BKMD_CARD_DATA& card, const command_header& header, size_t le);
[[nodiscard]] BKMD_RESULT SendGetResponse(BKMD_CARD_DATA& card, size_t le);

/// For commands and answers that hold secrets: wipes both areas at the end of its scope. The status word stays.
class CTransportWipe
{
public:
    explicit CTransportWipe(BKMD_TRANSPORT& transport) : m_command(transport.command), m_response(transport.response) {}

private:
    CScopedWipe m_command;
    CScopedWipe m_response;
};

} // namespace cardlib
