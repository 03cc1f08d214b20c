/// The list of files as the card keeps it: in one of two files that take turns, so that an interrupted write loses
/// nothing. The operations throw c_ias_exception.
#pragma once

#include "ias/applet/ias_applet.h"
#include "ias/card/file_info_list.h"

class c_ias_file_list_store
{
public:
    explicit c_ias_file_list_store(c_ias_applet& applet) : m_applet(applet) {}

    /// False when the card has no such list.
    bool read(c_ias_file_info_list& list);
    /// In place of the one that was read last. The condition says who may change it; it needs secure messaging.
    void write(const c_ias_file_info_list& list, uint8_t condition);

private:
    struct s_file
    {
        uint16_t id = 0;
        bool exists = false;
        int sequence = -1; // of the list in it, when that is complete
        CBuffer content;
    };
    using s_files = s_file[2];

    /// Returns the position of the later list; -1 when there is none.
    int read_files(s_files& files, uint64_t length);
    void create_file(uint16_t id, const CBuffer& content, uint8_t condition);

    c_ias_applet& m_applet;
    int m_sequence = -1; // of the list that was read or written last
};
