/// The status words with which the eiD applet refuses a command.
#pragma once

#include <cstdint>

namespace eid_status {

constexpr uint16_t kExists = 0x6201;
constexpr uint16_t kNotEmpty = 0x6202;
constexpr uint16_t kBlocked = 0x6283;
constexpr uint16_t kWrongPin = 0x6300; // plus the tries left
constexpr uint16_t kWrongLength = 0x6700;
constexpr uint16_t kNotAllowed = 0x6985;
constexpr uint16_t kNotAvailable = 0x6986;
constexpr uint16_t kBadData = 0x6A80;
constexpr uint16_t kNoDirectory = 0x6A82;
constexpr uint16_t kNoContainer = 0x6A82;
constexpr uint16_t kNoApplet = 0x6A82;
constexpr uint16_t kNoFile = 0x6A83;
constexpr uint16_t kNoKey = 0x6A83;
constexpr uint16_t kNoRoom = 0x6A84;
constexpr uint16_t kWrongParameters = 0x6B00;
constexpr uint16_t kUnknownInstruction = 0x6D00;
constexpr uint16_t kUnknownClass = 0x6E00;

} // namespace eid_status
