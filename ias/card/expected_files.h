/// The files that a card is delivered with.
#pragma once

#include "ias/card/file_info_list.h"

/// By which callers ask for a file's id.
enum e_ias_layout_key : uint32_t
{
    kLayoutMasterFile = 0x10010001,
    kLayoutMscp = 0x10010002,
    kLayoutBkP11 = 0x10010003,

    kLayoutCardId = 0x20010001,
    kLayoutCardCf = 0x20010002,
    kLayoutCMapFile = 0x20010003,
    kLayoutCardApps = 0x20010004,
    kLayoutKeyInfo = 0x20010005,
    kLayoutKeyMap = 0x20010006,
    kLayoutCardSignature = 0x20010007,
    kLayoutKeyOrigin = 0x20010008,
    kLayoutFileInfo = 0x20010009,
    kLayoutFileInfoM = 0x2001000A, // takes turns with the one before
    kLayoutStaticData = 0x2001000B,
    kLayoutPinCf = 0x2001000C,
};

/// The ids are those of a c_ias_file_info.
struct s_ias_expected_file
{
    uint32_t key;
    uint16_t directory_id;
    uint16_t file_id;
    const char* name;

    uint16_t get_id() const { return file_id == kNoFileId ? directory_id : file_id; }
};

constexpr s_ias_expected_file expected_file_table[] = {
    {kLayoutMasterFile, 0x3F00, kNoFileId, nullptr}, {kLayoutMscp, 0x0202, kNoFileId, "mscp"},
    {kLayoutBkP11, 0x0203, kNoFileId, "bk_p11"},     {kLayoutCardId, 0x3F00, 0x0001, "cardid"},
    {kLayoutCardCf, 0x3F00, 0x0002, "cardcf"},       {kLayoutCardApps, 0x3F00, 0x0003, "cardapps"},
    {kLayoutCMapFile, 0x0202, 0x0004, "cmapfile"},   {kLayoutKeyInfo, 0x3F00, 0x0005, nullptr},
    {kLayoutKeyMap, 0x3F00, 0x0008, nullptr},        {kLayoutCardSignature, 0x3F00, 0x0009, nullptr},
    {kLayoutKeyOrigin, 0x3F00, 0x0132, nullptr},     {kLayoutFileInfo, 0x3F00, 0x0006, nullptr},
    {kLayoutFileInfoM, 0x3F00, 0x0007, nullptr},     {kLayoutStaticData, 0x3F00, 0x0010, nullptr},
};

/// One more file of an edition's cards, or null. Stands alone in its source file: an edition with such a file links its
/// own in its place.
extern const s_ias_expected_file* const kEditionFile;
