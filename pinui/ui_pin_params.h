/// The numbers that a card module and the PIN-entry program share: parameters, operations, results and events.
#pragma once

#include "common/attributes/attribute.h"

#include <cstdint>

#define UI_PIN_PARAM(id, name, type) constexpr uint64_t name = id;
#include "pinui/ui_pin_params.def"
#undef UI_PIN_PARAM

// Only the PIN-entry program's own manager takes these two, from its command line.
constexpr uint64_t COMM_PROVIDER_PARAM_CALLER_ID = 0x40000001;
constexpr uint64_t COMM_PROVIDER_PARAM_CUSTOMER = 0x40000002;

struct ui_pin_param
{
    uint64_t id;
    const char* name;
    EAttributeType type; // the only one that the parameter takes
};

/// Null for an id that is no parameter.
const ui_pin_param* FindUIPinParam(uint64_t id);

// The operation word: one kind, one operation, and flags.
constexpr uint64_t UI_PIN_PP_TYPE_MASK = 0xF;
constexpr uint64_t UI_PIN_PP_TYPE_PIN = 0x1;
constexpr uint64_t UI_PIN_PP_TYPE_PUK = 0x2;

constexpr uint64_t UI_PIN_PP_OP_MASK = 0xFF0;
constexpr uint64_t UI_PIN_PP_OP_FIRST_CHANGE = 0x010;
constexpr uint64_t UI_PIN_PP_OP_VERIFY = 0x100;
constexpr uint64_t UI_PIN_PP_OP_CHANGE = 0x200;
constexpr uint64_t UI_PIN_PP_OP_INITIALIZE = 0x400;
constexpr uint64_t UI_PIN_PP_OP_UNBLOCK = 0x800;

constexpr uint64_t UI_PIN_PP_FLAG_SIGNATURE_PIN = 0x00001000;
constexpr uint64_t UI_PIN_PP_FLAG_CACHE_OFFERED = 0x00100000;
constexpr uint64_t UI_PIN_PP_FLAG_CACHE_VALID = 0x00200000;
constexpr uint64_t UI_PIN_PP_FLAG_NO_RETRY = 0x01000000; // use IsNoRetry

/// The whole top byte is the flag: 0x03000000 is something else.
constexpr bool IsNoRetry(uint64_t operationWord) { return (operationWord & 0xFF000000) == UI_PIN_PP_FLAG_NO_RETRY; }

// UI_PIN_PP_DEVICE_TYPE
constexpr uint64_t UI_PIN_PP_DEVICE_DIALOG = 0;
constexpr uint64_t UI_PIN_PP_DEVICE_PINPAD = 1;

/// How a dialog ended. The id under which the result travels is UI_PIN_PP_SHOW_RESULT.
enum EUIPinResult : int
{
    UI_PIN_PP_RESULT_UNKNOWN = -1,
    UI_PIN_PP_RESULT_CANCEL = 0,
    UI_PIN_PP_RESULT_OK = 1,
    UI_PIN_PP_RESULT_TIMEOUT = 2,
    UI_PIN_PP_RESULT_LOCKED = 3,
    UI_PIN_PP_RESULT_WRONG_PIN_ONE_LEFT = 4, // the last two: PIN pads only
    UI_PIN_PP_RESULT_WRONG_PIN = 5,
};
constexpr uint64_t UI_PIN_PP_SHOW_RESULT = 0xA;

// Events for the open dialog, never stored. UI_PIN_PP_VALUE_CURRENT_ATTAMPTS is one too.
constexpr uint64_t UI_PIN_PP_EVENT_PINPAD_START = 0x10000041;  // entries that the PIN pad will ask for
constexpr uint64_t UI_PIN_PP_EVENT_PINPAD_FINISH = 0x10000042; // entries completed
constexpr uint64_t UI_PIN_PP_EVENT_KEY_DIGIT = 0x10000043;     // keys carry the index of the entry
constexpr uint64_t UI_PIN_PP_EVENT_KEY_CANCEL = 0x10000044;
constexpr uint64_t UI_PIN_PP_EVENT_KEY_ENTER = 0x10000045;
constexpr uint64_t UI_PIN_PP_EVENT_KEY_CLEAR = 0x10000046;
constexpr uint64_t UI_PIN_PP_EVENT_KEY_BACKSPACE = 0x10000047;
constexpr uint64_t UI_PIN_PP_EVENT_NEW_VALUES_DIFFER = 0x10000048;
constexpr uint64_t UI_PIN_PP_EVENT_BAD_LENGTH = 0x10000049;
constexpr uint64_t UI_PIN_PP_EVENT_FORCE_STOP = 0x1000004A; // the token has gone
