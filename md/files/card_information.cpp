/// What the card tells about its chip, its applet and its memory.
#include "common/bytes/hex_text.h"
#include "common/log/log.h"
#include "md/card_wrapper.h"

#include <string_view>

namespace {

// Fields of the CPLC data, two bytes each.
constexpr uint32_t kCplcReleaseDate = 4;
constexpr uint32_t kCplcReleaseLevel = 5;

// Lies outside what a 16-bit date can be, so it can't be mistaken for a real one.
constexpr int kAnyDate = -1;

// The first row that fits decides.
constexpr struct
{
    uint16_t level;
    int date;
    // The row with a date must stand before the open row of the same level, or it would not be
    // reached.
    std::string_view name;
} kPlatforms[] = {
    {0x0400, 0x7090, "MAV4.0.1"},
    {0x0400, kAnyDate, "MAV4.0"},
    {0x0401, kAnyDate, "MAV4.1"},
    {0x0500, kAnyDate, "MAV5.0"},
};

// In "cardid" the serial number stands at the usual offset, or at the one that follows this mark.
constexpr uint8_t kSerialOffsetMark = 0xF0;
constexpr uint64_t kUsualSerialOffset = 8;

// Where the digits stand in "4.4.1".
constexpr size_t kMajorPosition = 0;
constexpr size_t kMinorPosition = 2;
constexpr size_t kBuildPosition = 4;

// A borrowed view of an item's bytes. Nothing here frees them, and the users below keep the data
// object alive while they read.
struct card_item
{
    const uint8_t* data = nullptr;
    uint64_t length = 0;
};

// The minimum length lets callers index the data without a further check. A missing item and one
// that is too short give the same error, which the caller chooses.
card_item RequireItem(const c_ias_data& object, uint32_t id, uint64_t minLength, unsigned long error)
{
    card_item item;
    require_ias(object.get_item(id, &item.data, &item.length) && item.length >= minLength, error);
    return item;
}

/// The first two bytes, big-endian.
uint16_t RequireNumber(const c_ias_data& object, uint32_t id, unsigned long error)
{
    const card_item item = RequireItem(object, id, sizeof(uint16_t), error);
    // Bytes 0x70 and 0x90 give 0x70 * 256 + 0x90 = 0x7090, the form in which the platform table
    // holds its dates.
    return static_cast<uint16_t>(item.data[0] << 8 | item.data[1]);
}

// Level 0x0400 with date 0x7090 gives "MAV4.0.1", and with another date "MAV4.0". A level that is
// not in the table is no error: the name stays empty.
void NamePlatform(const c_ias_data_cplc& cplc, CBuffer& name)
{
    name.Clear();
    const uint16_t level = RequireNumber(cplc, kCplcReleaseLevel, kScardUnexpected);
    const uint16_t date = RequireNumber(cplc, kCplcReleaseDate, kScardUnexpected);
    for (const auto& platform : kPlatforms)
        if (platform.level == level && (platform.date == kAnyDate || platform.date == date)) {
            require_ias(name.Append(platform.name.data(), platform.name.size()), kScardNoMemory);
            return;
        }
}

// An output that the caller left out is skipped before the item is looked for, so its absence on
// the card does not matter then. An empty item is accepted, since the minimum length is 0.
void CopyAppletItem(const c_ias_data_sw_version& applet, uint32_t id, const char* title, CBuffer* out)
{
    if (out == nullptr)
        return;
    const card_item item = RequireItem(applet, id, 0, kErrorNotFound);
    out->Clear();
    out->Append(item.data, item.length);
    LogPrint(LOG_DATA, "%s :\n", title);
    LogDump(LOG_DATA, item.data, item.length);
}

} // namespace

// With log the steps go through Run. Without it they go to the card directly and the error they
// throw is caught and kept in m_lastError, so the caller gets false and an error code either way.
bool CMDWrapper::RunQuietly(const char* name, bool log, const CSteps& steps)
{
    if (log)
        return Run(name, steps);
    m_lastError = get_error_of([&] { OnCard(steps); });
    return m_lastError == 0;
}

bool CMDWrapper::GetCardCPLCData(CBuffer* cplc, CBuffer* platform)
{
    LogEnter("CMDWrapper::GetCardCPLCData(%p,%p)\n", static_cast<void*>(cplc), static_cast<void*>(platform));
    return Run(__func__, [&] {
        c_ias_data_cplc data;
        require_ias(Applet().get_data(data), Applet());
        // At least one byte is required, so an empty answer is an error and not an empty result.
        const card_item all = RequireItem(data, kCplcAll, 1, kScardUnexpected);
        LogPrint(LOG_DATA, "CPLC :\n");
        LogDump(LOG_DATA, all.data, all.length);
        // The raw data is stored before the platform is named, so it stays with the caller even if
        // naming throws.
        require_ias(cplc == nullptr || cplc->Set(all.data, all.length, true), kScardNoMemory);
        if (platform != nullptr)
            NamePlatform(data, *platform);
    });
}

bool CMDWrapper::GetCardSerialNumber(CBuffer* serial)
{
    LogEnter("CMDWrapper::GetCardSerialNumber(%p)\n", static_cast<void*>(serial));
    const auto checkArguments = [&] { require_ias(serial != nullptr, kScardInvalidParameter); };
    return Run(__func__, checkArguments, [&] {
        CBuffer id;
        require_ias(ReadFile(kRootDirectory, kCardIdFile, &id), *this);
        const uint8_t* bytes = id.GetData();
        // If the file begins with F0 0A, the serial number starts at byte 10; without the mark it
        // starts at byte 8. The length is tested first, so both bytes exist when they are read.
        const uint64_t offset = id.GetLength() > 1 && bytes[0] == kSerialOffsetMark ? bytes[1] : kUsualSerialOffset;
        // Keeps the subtraction below from wrapping around, and guarantees at least one byte of
        // serial number. An empty file fails here too.
        require_ias(offset < id.GetLength(), kScardUnexpected);
        const std::string text = ToHexText(bytes + offset, id.GetLength() - offset);
        // The extra byte stores the terminating zero, so the buffer can be read as a C string and
        // its length is one more than the number of digits.
        require_ias(serial->Set(text.c_str(), text.size() + 1, true), kScardNoMemory);
    });
}

bool CMDWrapper::GetAppletInfo(CBuffer* label, CBuffer* version)
{
    LogEnter("CMDWrapper::GetAppletInfo(%p,%p)\n", static_cast<void*>(label), static_cast<void*>(version));
    return Run(__func__, [&] {
        c_ias_data_sw_version data;
        require_ias(Applet().get_data(data), Applet());
        // The label goes first. If it is wanted but missing, the throw ends the steps and the
        // version is not copied.
        CopyAppletItem(data, kAppletLabel, "Applet Label", label);
        CopyAppletItem(data, kAppletVersion, "Applet version", version);
    });
}

bool CMDWrapper::GetAppletVersion(uint8_t* major, uint8_t* minor, uint8_t* build, bool log)
{
    if (log)
        LogEnter("CMDWrapper::GetAppletVersion(%p,%p,%p)\n", static_cast<void*>(major), static_cast<void*>(minor),
                 static_cast<void*>(build));
    return RunQuietly(__func__, log, [&] {
        require_ias(major != nullptr && minor != nullptr && build != nullptr, kScardInvalidParameter);
        c_ias_data_sw_version data;
        require_ias(Applet().get_data(data, log), Applet());
        // Three characters are enough for major and minor. The build may be missing.
        const card_item text = RequireItem(data, kAppletVersion, kMinorPosition + 1, kErrorNotFound);
        const auto digitAt = [&](size_t position) {
            // Turns the character into its value, '4' - '0' = 4. "4.4.1" gives 4, 4 and 1, while
            // "4.4" ends before the build's position and gives 0 for it.
            return static_cast<uint8_t>(position < text.length ? text.data[position] - '0' : 0);
        };
        *major = digitAt(kMajorPosition);
        *minor = digitAt(kMinorPosition);
        *build = digitAt(kBuildPosition);
        LogPrint(LOG_INFO, "Applet version : %d.%d.%d\n", *major, *minor, *build);
    });
}

// The card's answer is read as a two-byte number, so the result is at most 65535.
bool CMDWrapper::GetFreeMemory(uint64_t* bytes, bool log)
{
    if (log)
        LogEnter("CMDWrapper::GetFreeMemory(%p)\n", static_cast<void*>(bytes));
    return RunQuietly(__func__, log, [&] {
        require_ias(bytes != nullptr, kScardInvalidParameter);
        c_ias_data_eeprom_info data;
        // The flag goes along to the applet call as well, as in GetAppletVersion, and not only to
        // RunQuietly.
        require_ias(Applet().get_data(data, log), Applet());
        *bytes = RequireNumber(data, kEepromFree, kErrorNotFound);
    });
}
