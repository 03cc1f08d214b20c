/*
 * Turns the key of an expected file into its id, and selects or reads that file in the card's
 * master file. get_expected_file_id makes an exception of an unknown key, so no command goes out
 * for it. The readers select first and then read from offset 0 of what is selected.
 */
#include "ias/card/root_files.h"

#include <cstring>

const s_ias_expected_file* find_expected_file(uint32_t key)
{
    for (const s_ias_expected_file& file : expected_file_table)
        if (file.key == key)
            return &file;
    // Asked last, so a row of the table with the same key wins. There may be no such file.
    return kEditionFile != nullptr && kEditionFile->key == key ? kEditionFile : nullptr;
}

uint16_t get_expected_file_id(uint32_t key)
{
    const s_ias_expected_file* file = find_expected_file(key);
    require_ias(file != nullptr, kErrorNotFound);
    return file->get_id();
}

uint16_t get_expected_file_id(const c_ias_file_info& entry)
{
    for (const s_ias_expected_file& file : expected_file_table)
        if (file.directory_id == entry.get_directory_id() && file.name != nullptr &&
            strcmp(file.name, entry.get_name()) == 0)
            return file.file_id;
    return kNoFileId;
}

void select_master_file(c_ias_applet& applet)
{
    require_ias(applet.select_file(get_expected_file_id(kLayoutMasterFile)), applet);
}

uint16_t select_root_file(c_ias_applet& applet, uint32_t key)
{
    c_ias_fcp fcp;
    uint16_t size = 0;
    require_ias(applet.select_file_in(get_expected_file_id(kLayoutMasterFile), get_expected_file_id(key), &fcp),
                applet);
    // Without a size, read_root_file could not tell how much to read.
    require_ias(fcp.get_u16(kFcpSize, &size), kErrorNotFound);
    return size;
}

void select_sized_root_file(c_ias_applet& applet, uint32_t key)
{
    const uint16_t id = get_expected_file_id(key);
    // High byte first: an id of 0x1234 goes as 12 34.
    const uint8_t path[] = {static_cast<uint8_t>(id >> 8), static_cast<uint8_t>(id)};
    require_ias(applet.select_file_path(path, sizeof path), applet);
}

void read_root_file(c_ias_applet& applet, uint32_t key, CBuffer& content)
{
    const uint16_t size = select_root_file(applet, key);
    require_ias(applet.read_binary(0, size, content), applet);
}

void read_root_file(c_ias_applet& applet, uint32_t key, uint64_t length, CBuffer& content)
{
    select_sized_root_file(applet, key);
    require_ias(applet.read_binary(0, length, content), applet);
}
