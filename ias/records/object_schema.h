/// What an object of the applet may hold, as tables: for the classes that are made from c_ias_applet_object.
#pragma once

#include "common/tlv/ber_codec.h"

#include <algorithm>

constexpr uint8_t kAsTheyAre = 0; // in place of a tag: the elements that no other row takes

struct s_ias_value_row
{
    uint32_t id;
    uint8_t tag;
    uint8_t size; // 0: any
    const char* name;
};

struct s_ias_applet_schema
{
    CBerTag tag; // of the constructed element that holds an object
    const s_ias_value_row* first;
    const s_ias_value_row* last;

    /// The rows stand in the order in which the values travel.
    template <size_t N>
    constexpr s_ias_applet_schema(const CBerTag& object_tag, const s_ias_value_row (&rows)[N])
        : tag(object_tag), first(rows), last(rows + N)
    {}

    const s_ias_value_row* find(uint32_t id) const
    {
        const auto* row = std::find_if(first, last, [id](const s_ias_value_row& r) { return r.id == id; });
        return row == last ? nullptr : row;
    }
};
