/// What a class of objects says of its attributes: the first value, how a value is kept, and who may write it.
#pragma once

#include "pkcs11/api/cryptoki.h"

#include <cstddef>
#include <cstdint>

/// Who writes.
enum EP11SetMode : uint32_t
{
    P11_SET_CREATE = 1,   // C_CreateObject, and the object's own setters
    P11_SET_COPY = 2,     // C_CopyObject
    P11_SET_GENERATE = 3, // the templates of key generation
    P11_SET_UNWRAP = 5,   // only Validate of private keys knows it
    P11_SET_MODIFY = 6,   // C_SetAttributeValue
    P11_SET_INTERNAL = 7, // the token: values read from the card, derived or generated
};

template <typename... Modes>
constexpr uint32_t WrittenBy(Modes... modes)
{
    return ((1U << modes) | ...);
}
constexpr uint32_t kWrittenByAll = ~0U;
// What an application says when it creates the object, or also when it has the key generated, and never again.
constexpr uint32_t kCreated = WrittenBy(P11_SET_CREATE, P11_SET_INTERNAL);
constexpr uint32_t kMade = kCreated | WrittenBy(P11_SET_GENERATE);

/// How a value is kept, and what it must be like.
enum EP11Form : uint8_t
{
    P11_FORM_BOOL,
    P11_FORM_ULONG,
    P11_FORM_STRING,
    P11_FORM_BYTES,
    P11_FORM_DATE,          // a CK_DATE or nothing
    P11_FORM_DATE_ONCE,     // an application can't change it any more
    P11_FORM_DER,           // nothing, or complete DER elements
    P11_FORM_SERIAL_NUMBER, // DER; anything else becomes the content of an INTEGER
    P11_FORM_MECHANISMS,    // whole CK_MECHANISM_TYPE values
    P11_FORM_EMPTY,         // any value is accepted, and none kept
    P11_FORM_IGNORED,       // accepted without any effect
};

enum EP11RuleFlags : uint8_t
{
    P11_RULE_SIZE = 1,    // counts in the size of the object
    P11_RULE_ON_CARD = 2, // the card itself has it: left out when a token object is encoded
};

struct CP11AttributeRule
{
    CK_ATTRIBUTE_TYPE type;
    EP11Form form;
    CK_ULONG initial;           // the first value; of byte values, how many zero bytes
    uint32_t writers;           // 0: nobody, and a write counts as one of an unknown type
    uint8_t flags = 0;          // EP11RuleFlags
    const char* name = nullptr; // of vendor types, which the name table lacks
};

/// The attributes that one class adds to those of its base, in their order.
struct CP11Layer
{
    template <size_t Count>
    constexpr CP11Layer(const char* constructorName, const CP11Layer* baseLayer,
                        const CP11AttributeRule (&table)[Count], bool canBeEncoded = false)
        : constructor(constructorName), base(baseLayer), rules(table), count(Count), encodes(canBeEncoded)
    {}

    const CP11AttributeRule* begin() const { return rules; }
    const CP11AttributeRule* end() const { return rules + count; }

    const char* constructor; // as the log names it
    const CP11Layer* base;
    const CP11AttributeRule* rules;
    size_t count;
    bool encodes; // objects of the class have a stored form
};
