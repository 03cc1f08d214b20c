/// The records in which containers and keys pass between a token and the card wrapper.
#pragma once

#include "ias/card/key_kinds.h"
#include "ias/transport/card_command.h"

#include <cstdint>
#include <vector>

/// In place of the index of a container, for a key slot that belongs to none.
constexpr uint8_t kNoContainerIndex = 255;

/// Room for any name of the container map as UTF-8.
constexpr size_t kContainerNameCapacity = 235;
/// Of the names that CMDWrapper::ConstructContainerName makes, with the terminating zero.
constexpr size_t kNewContainerNameSize = 40;

/// A key slot of the card and the container that it belongs to. Also the request for a free one, and the answer.
struct MD_CONTAINER_INFO
{
    uint8_t containerIndex = 0;
    uint8_t keyReference = 0;
    uint64_t keyBits = 0;
    uint64_t keyType = 0; // kKeyKindRsa or kKeyKindEcc

    // What the slot allows; in a request, what it must allow.
    bool maySign = false;
    bool mayDecipher = false;
    bool mayGenerate = false;
    bool mayImport = false;

    bool isValid = false;    // the container has a key
    bool isRemapped = false; // the key is smaller than its slot
    char name[kContainerNameCapacity] = {};
    bool isDefault = false;
};

/// How a key gets into its container.
constexpr uint32_t MD_KEY_GENERATE = 1;
constexpr uint32_t MD_KEY_IMPORT = 2;

/// A value that its record owns. Numbers are unsigned and big-endian; points are uncompressed: 04, x, y.
struct MD_BUFFER
{
    std::vector<uint8_t> bytes;
    /// What CMDWrapper::GetContainerValue has found, and CMDWrapper::Alloc makes room for. Nothing else looks at it.
    uint64_t length = 0;
};

constexpr size_t kCurveOidCapacity = 64;

struct MD_ECC_PARAMS
{
    char oid[kCurveOidCapacity] = {}; // of the named curve, as dotted text
    MD_BUFFER p;
    MD_BUFFER a;
    MD_BUFFER b;
    MD_BUFFER g;
    MD_BUFFER n;
    MD_BUFFER h;
};

struct MD_ECC_PUBLIC_KEY
{
    uint8_t keyReference = 0;
    MD_ECC_PARAMS params;
    MD_BUFFER point;
};

struct MD_RSA_PUBLIC_KEY
{
    uint8_t keyReference = 0;
    MD_BUFFER modulus;
    MD_BUFFER publicExponent;
};

// A key for a container. The runs point at the caller's key material, which is never copied into these records.

inline bool IsGiven(const CByteRun& value) { return value.data != nullptr && value.size > 0; }

struct MD_ECC_KEY_DATA
{
    uint8_t keyReference = 0;
    MD_ECC_PARAMS params;
    CByteRun point{};        // may be absent
    CByteRun privateValue{}; // may be absent
    /// Asked for as a signature key. Some editions keep it one in a slot that also deciphers.
    bool isSignatureContainer = false;
};

struct MD_RSA_KEY_DATA
{
    uint8_t keyReference = 0;
    uint64_t keyBits = 0;
    CByteRun modulus{};
    CByteRun publicExponent{};
    CByteRun privateExponent{};
    CByteRun prime1{};
    CByteRun prime2{};
    CByteRun exponent1{};
    CByteRun exponent2{};
    CByteRun coefficient{};
    /// As for EC keys.
    bool isSignatureContainer = false;
};

/// The record of a key's origin (KOV, key origin verification): proof that the card has generated the key.
struct MD_KOV_DATA
{
    uint8_t keyReference = 0;
    std::vector<uint8_t> output;
};
