// The vendor attributes that tell of the chip and its applet.

#include "common/edition.h"
#include "token/require.h"
#include "token_ias/card/applet_version.h"
#include "token_ias/vendor/vendor_row.h"

#include <string>

namespace {

/// Stands before the CPLC data, which the name of the platform follows. The addresses are in the application's buffer.
struct cplc_header
{
    // Address of the first CPLC byte, directly behind this header.
    CK_ULONG data;
    CK_ULONG length;
    // Address of the platform's name, which begins where the CPLC data end and is closed by a zero
    // byte.
    CK_ULONG platform;
    // Points into the CPLC data, not to a copy. No zero byte ends the item, hence the length
    // beside it.
    CK_ULONG fabricator;
    CK_ULONG fabricatorLength;
    CK_ULONG chipType;
    CK_ULONG chipTypeLength;
};

// The first two items of the CPLC data, behind its tag and its length.
constexpr CK_ULONG kFabricatorOffset = 3;
// Follows from the first item: 3 + 2 bytes.
constexpr CK_ULONG kChipTypeOffset = 5;
constexpr CK_ULONG kItemLength = 2;

/// Stands before the two texts.
struct applet_header
{
    CK_ULONG label;
    CK_ULONG version;
};

// The address that the first byte after the header will have in the application's memory. It holds
// only if the record is written to exactly this pValue, so such records need DeliverInPlace. With
// a null pValue the addresses mean nothing, but the record's length is still right.
template <typename Header>
CK_ULONG GetAddressBehind(const vendor_request& request)
{
    return reinterpret_cast<CK_ULONG>(request.attribute.pValue) + sizeof(Header);
}

void AppendBytes(vendor_value& value, const CBuffer& bytes)
{
    value.insert(value.end(), bytes.GetData(), bytes.GetData() + bytes.GetLength());
}

void AppendText(vendor_value& value, const CBuffer& text)
{
    AppendBytes(value, text);
    // The zero byte counts in the record's length, and the addresses behind it must allow for it.
    value.push_back('\0');
}

applet_version RequireAppletVersion(const vendor_request& request)
{
    const std::optional<applet_version> version = ReadAppletVersion(request.parts.card);
    // A version that can't be read is reported as a failure of the device, not as a missing
    // attribute.
    Require(version.has_value(), CKR_DEVICE_ERROR);
    return *version;
}

} // namespace

vendor_value ReadAtr(const vendor_request& request) { return GetAtrValue(request.parts.card.GetConnection()); }

vendor_value ReadAppletId(const vendor_request&) { return MakeVendorValue(kEditionCard.appletId); }

vendor_value ReadAppletFlag(const vendor_request& request)
{
    // The flag is the reverse of the limit: a limited applet gives CK_FALSE.
    return MakeVendorValue(CK_BBOOL{!RequireAppletVersion(request).IsLimited()});
}

vendor_value ReadAppletVersionText(const vendor_request& request)
{
    const applet_version version = RequireAppletVersion(request);
    const std::string text =
        std::to_string(version.major) + '.' + std::to_string(version.minor) + '.' + std::to_string(version.build);
    // Without a zero byte at the end: 4.2.11 is delivered as 6 characters.
    return MakeVendorValue(text.data(), text.size());
}

vendor_value ReadKovEnabled(const vendor_request& request)
{
    return MakeVendorValue(CK_BBOOL{request.parts.card.MakeWrapper().IsKovEnabled()});
}

vendor_value ReadCplcRecord(const vendor_request& request)
{
    CBuffer cplc;
    CBuffer platform;
    Require(request.parts.card.MakeWrapper().GetCardCPLCData(&cplc, &platform), CKR_DEVICE_ERROR);

    const CK_ULONG data = GetAddressBehind<cplc_header>(request);
    // With the data at address 1000 and 45 bytes long, the platform is at 1045, the fabricator at
    // 1003 and the chip type at 1005.
    vendor_value value =
        MakeVendorValue(cplc_header{data, cplc.GetLength(), data + cplc.GetLength(), data + kFabricatorOffset,
                                    kItemLength, data + kChipTypeOffset, kItemLength});
    // The parts must follow in the order that the addresses assume.
    AppendBytes(value, cplc);
    AppendText(value, platform);
    return value;
}

vendor_value ReadAppletRecord(const vendor_request& request)
{
    CBuffer label;
    CBuffer version;
    Require(request.parts.card.MakeWrapper().GetAppletInfo(&label, &version), CKR_DEVICE_ERROR);

    const CK_ULONG texts = GetAddressBehind<applet_header>(request);
    // The 1 skips the zero byte behind the label: with the texts at 1000 and a label of 4
    // characters, the version starts at 1005. The label must therefore be appended first.
    vendor_value value = MakeVendorValue(applet_header{texts, texts + label.GetLength() + 1});
    AppendText(value, label);
    AppendText(value, version);
    return value;
}
