/// Files in the card's master file, by what they are for. These functions throw c_ias_exception.
#pragma once

#include "ias/applet/ias_applet.h"
#include "ias/card/expected_files.h"

/// Null when no card is expected to have it.
const s_ias_expected_file* find_expected_file(uint32_t key);
uint16_t get_expected_file_id(uint32_t key);
/// Of the file that cards are delivered with under this entry's name; kNoFileId when there is none.
uint16_t get_expected_file_id(const c_ias_file_info& entry);

void select_master_file(c_ias_applet& applet);
/// Returns its size.
uint16_t select_root_file(c_ias_applet& applet, uint32_t key);
/// When the size is known, it takes a command less.
void select_sized_root_file(c_ias_applet& applet, uint32_t key);
/// All of it.
void read_root_file(c_ias_applet& applet, uint32_t key, CBuffer& content);
/// When the length is known, it takes a command less.
void read_root_file(c_ias_applet& applet, uint32_t key, uint64_t length, CBuffer& content);
