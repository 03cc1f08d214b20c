/// The rows of which the tables of vendor attributes are made, and the functions that stand in them.
#pragma once

#include "token/vendor/vendor_records.h"
#include "token_ias/admin/pin_parts.h"

#include <cstddef>

/// One entry of C_GetAttributeValue.
struct vendor_request
{
    const pin_parts& parts;
    const CP11Object* object; // null for the handle 0
    CK_ATTRIBUTE& attribute;
    unsigned long role; // the row's
};

// --- how a value reaches the application

/// By the usual rules, with a dump in the log.
void DeliverAndDump(const vendor_request& request, const vendor_value& value);
/// For a record with addresses into the application's buffer, whose length stays as it was given.
void DeliverInPlace(const vendor_request& request, const vendor_value& value);
/// Logs only the length, and releases the PIN-pad context once the application has the value.
void DeliverSessionPin(const vendor_request& request, const vendor_value& value);

struct vendor_row
{
    CK_ATTRIBUTE_TYPE type;
    const char* name;
    vendor_value (*read)(const vendor_request& request);
    unsigned long role = 0; // for attributes that tell of one PIN
    void (*deliver)(const vendor_request& request, const vendor_value& value) = DeliverAndDump;
};

/// A row that is logged by the name of its constant.
#define VENDOR_ROW(type, ...)                                                                                          \
    {                                                                                                                  \
        type, #type, __VA_ARGS__                                                                                       \
    }

struct setting_row
{
    CK_ATTRIBUTE_TYPE type;
    const char* name;
    CK_ULONG length; // of the value; any other is refused before `apply` is called
    void (*apply)(const pin_parts& parts, const CK_BYTE* value);
};

/// Null when the table has none of this type.
template <typename Row, size_t Count>
const Row* FindVendorRow(const Row (&rows)[Count], CK_ATTRIBUTE_TYPE type)
{
    for (const Row& row : rows)
        if (row.type == type)
            return &row;
    return nullptr;
}

// --- PINs (pin_attributes.cpp)

/// CUSTOM_PIN_INFO
vendor_value ReadPinInfo(const vendor_request& request);
/// CUSTOM_PIN_INFO_EX
vendor_value ReadPinInfoEx(const vendor_request& request);
// One byte each.
vendor_value ReadPinExists(const vendor_request& request);
vendor_value ReadPinVerified(const vendor_request& request);
/// CUSTOM_PINPAD_INFO. For the user's PIN the token keeps the context of the entry, until its result is read.
vendor_value ReadPinPadInfo(const vendor_request& request);
vendor_value ReadPinPadResult(const vendor_request& request);

// --- the card (card_attributes.cpp)

vendor_value ReadAtr(const vendor_request& request);
vendor_value ReadAppletId(const vendor_request& request);
vendor_value ReadAppletFlag(const vendor_request& request);
vendor_value ReadAppletVersionText(const vendor_request& request);
vendor_value ReadKovEnabled(const vendor_request& request);
// Records with addresses.
vendor_value ReadCplcRecord(const vendor_request& request);
vendor_value ReadAppletRecord(const vendor_request& request);

// --- keys and containers (key_attributes.cpp)

/// A CUSTOM_KEY_INFO for each kind of key.
vendor_value ReadKeyInfos(const vendor_request& request);
/// A CUSTOM_KEY_INFO_EX for each.
vendor_value ReadKeyInfosEx(const vendor_request& request);
/// A CUSTOM_CONTAINER_INFO for each container.
vendor_value ReadContainerInfos(const vendor_request& request);
// These need an object.
vendor_value ReadContainerName(const vendor_request& request);
vendor_value ReadKeySignatureRole(const vendor_request& request);
vendor_value ReadKeyOrigin(const vendor_request& request);
