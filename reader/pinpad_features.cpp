/*
 * Finds out what a reader's PIN pad can do and carries out single features. getFeatures fills a
 * table indexed by feature number, in which 0 means absent, kEscapeCode means a feature reached by
 * pseudo commands, and other values are control codes. CallPinPadFeature later takes such an entry
 * and chooses the way to the reader by it alone. Models listed as speaking through pseudo commands
 * are asked that way first, and control codes are the fallback.
 */
#include "reader/pinpad_features.h"

#include "common/log/log.h"
#include "reader/pinpad.h"
#include "reader/pinpad_readers.h"

#include <PCSC/reader.h>
#include <cstring>

namespace {

constexpr uint64_t kAnswerRoom = 262;
constexpr uint32_t kEscapeCode = 0x01010101; // stands in the table for a feature reached by commands

// The position is the feature number of <PCSC/reader.h>, so the order matters; number 0 is no
// feature and has an empty name.
constexpr const char* kFeatureNames[kPinPadFeatureCount] = {
    "",
    "FEATURE_VERIFY_PIN_START",
    "FEATURE_VERIFY_PIN_FINISH",
    "FEATURE_MODIFY_PIN_START",
    "FEATURE_MODIFY_PIN_FINISH",
    "FEATURE_GET_KEY_PRESSED",
    "FEATURE_VERIFY_PIN_DIRECT",
    "FEATURE_MODIFY_PIN_DIRECT",
    "FEATURE_MCT_READER_DIRECT",
    "FEATURE_MCT_UNIVERSAL",
    "FEATURE_IFD_PIN_PROPERTIES",
    "FEATURE_ABORT",
    "FEATURE_SET_SPE_MESSAGE",
    "FEATURE_VERIFY_PIN_DIRECT_APP_ID",
    "FEATURE_MODIFY_PIN_DIRECT_APP_ID",
    "FEATURE_WRITE_DISPLAY",
    "FEATURE_GET_KEY",
    "FEATURE_IFD_DISPLAY_PROPERTIES",
    "FEATURE_GET_TLV_PROPERTIES",
    "FEATURE_CCID_ESC_COMMAND",
};

bool TransmitEscape(CChannel* channel, CCardConnection* connection, uint8_t feature, const CBuffer& in, CBuffer& answer)
{
    const uint8_t header[] = {0xFF, 0xC2, 0x01, feature, static_cast<uint8_t>(in.GetLength())};
    CBuffer command(header, sizeof header, true);
    // The header has one byte for the length, where 256 would turn into 0. Longer input is refused
    // here before anything is sent.
    return in.GetLength() <= 0xFF && command.Append(in.GetData(), in.GetLength()) &&
           channel->Transmit(connection, command, answer);
}

/// Cuts the status word off; false when it isn't 9000.
bool TakeSuccess(CBuffer& answer)
{
    const uint64_t length = answer.GetLength();
    if (length < 2 || answer.GetData()[length - 2] != 0x90 || answer.GetData()[length - 1] != 0x00)
        return false;
    answer.Resize(length - 2);
    return true;
}

void SetFeature(uint32_t* table, unsigned long feature, uint32_t code)
{
    // The number comes from the reader, and one beyond the table would write past its end. Unknown
    // features are simply skipped.
    if (feature == 0 || feature >= kPinPadFeatureCount)
        return;
    table[feature] = code;
    LogPrint(LOG_INFO, "Feature [%s] = 0x%.8x\n", kFeatureNames[feature], code);
}

void LogFeatures(const CBuffer& answer)
{
    LogPrint(LOG_INFO, "Features :\n");
    const CLogIndent deeper;
    LogDump(LOG_INFO, answer.GetData(), answer.GetLength());
}

/// False when the reader doesn't take commands of its own.
bool ReadFeaturesByEscape(CChannel* channel, CCardConnection* connection, uint32_t* table)
{
    const uint8_t one = 0xAA;
    CBuffer answer;
    if (!TransmitEscape(channel, connection, FEATURE_CCID_ESC_COMMAND, CBuffer(&one, 1, true), answer) ||
        !TakeSuccess(answer))
        return false;
    LogPrint(LOG_INFO, "IFD device : %.*s\n", static_cast<int>(answer.GetLength()),
             reinterpret_cast<const char*>(answer.GetData()));
    // Feature 0 asks for the list, one byte per feature: an answer of 06 07 marks both direct
    // features with kEscapeCode. If this second command fails, the table stays zeroed and the
    // result is still true, so control codes aren't tried.
    if (TransmitEscape(channel, connection, 0, CBuffer(), answer) && TakeSuccess(answer)) {
        LogFeatures(answer);
        for (uint64_t i = 0; i < answer.GetLength(); ++i)
            SetFeature(table, answer.GetData()[i], kEscapeCode);
    }
    return true;
}

unsigned long ReadFeaturesByControl(CChannel* channel, CCardConnection* connection, uint32_t* table)
{
    CBuffer items;
    items.Alloc(kAnswerRoom);
    if (!channel->Control(connection, CM_IOCTL_GET_FEATURE_REQUEST, CBuffer(), items))
        return kErrorNotSupported;
    LogFeatures(items);
    if (items.GetLength() % sizeof(PCSC_TLV_STRUCTURE) != 0)
        return kErrorInvalidData;
    // Each item takes 6 bytes: the tag, a length that must be 4, and the code. Features read
    // before a malformed item stay in the table although the result is an error.
    while (items.HasMore()) {
        uint8_t tag = 0, length = 0;
        uint32_t code = 0;
        if (!items.ReadByte(&tag) || !items.ReadByte(&length) || length != sizeof code ||
            !items.ReadUInt32(&code, true))
            return kErrorInvalidData;
        SetFeature(table, tag, code);
    }
    return 0;
}

} // namespace

const char* GetPinPadFeatureName(unsigned long feature) { return kFeatureNames[feature]; }

bool CallPinPadFeature(CChannel* channel, CCardConnection* connection, unsigned long feature, uint32_t code,
                       const CBuffer& in, CBuffer& answer)
{
    if (code == kEscapeCode)
        return TransmitEscape(channel, connection, static_cast<uint8_t>(feature), in, answer);
    return answer.Alloc(kAnswerRoom) != nullptr && channel->Control(connection, code, in, answer);
}

unsigned long CPinPad::getFeatures(CChannel* channel, CCardConnection* connection, uint32_t* table,
                                   unsigned long* count)
{
    LogEnter("CPinPad::getFeatures(%p,%p,%p,%p)\n", static_cast<void*>(channel), static_cast<void*>(connection),
             static_cast<void*>(table), static_cast<void*>(count));
    unsigned long error = 0;
    // A null table only asks for the size. A table with any other count than kPinPadFeatureCount,
    // even a larger one, is left untouched; the caller gets the right count and kErrorMoreData.
    if (channel == nullptr || connection == nullptr || count == nullptr) {
        error = kErrorInvalidParameter;
    } else if (table == nullptr || *count != kPinPadFeatureCount) {
        *count = kPinPadFeatureCount;
        error = table == nullptr ? 0 : kErrorMoreData;
    } else {
        // The functions below write only the features that the reader names, so the absent ones
        // must be 0 beforehand.
        std::memset(table, 0, kPinPadFeatureCount * sizeof *table);
        const bool escapes = CPinPad_Reader(connection->GetReaderName()).HasFeature(PINPAD_CAP_ESCAPE_APDU, false);
        if (!escapes || !ReadFeaturesByEscape(channel, connection, table))
            error = ReadFeaturesByControl(channel, connection, table);
    }
    LogLeave("CPinPad::getFeatures( 0x%.8lx )\n", error);
    return error;
}
