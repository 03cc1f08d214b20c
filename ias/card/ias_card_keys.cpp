/// The places for keys on the card, and the containers that they belong to.
#include "ias/card/ias_card.h"

#include "common/log/log.h"
#include "ias/card/root_files.h"

namespace {

constexpr uint64_t kItemSize = 2;
constexpr uint8_t kNoContainer = 255;
constexpr uint8_t kAnyFlag = 0xFF;

struct s_count
{
    uint32_t total = 0;
    uint32_t free = 0;

    void add(bool is_free)
    {
        ++total;
        free += is_free;
    }
};

} // namespace

void c_ias_card::read_key_items()
{
    CBuffer content;
    read_root_file(m_applet, kLayoutKeyInfo, content);
    require_ias(m_keys.decode(content), kScardInternalError);
}

bool c_ias_card::key_items_read()
{
    LogEnter("c_ias_card::key_items_read()\n");
    return run("key_items_read", [this] { read_key_items(); });
}

bool c_ias_card::key_items_info(uint8_t algorithm, uint32_t* total, uint32_t* free)
{
    return key_items_info(algorithm, total, free, nullptr, nullptr);
}

bool c_ias_card::key_items_info(uint8_t algorithm, uint32_t* total, uint32_t* free, uint32_t* sign_total,
                                uint32_t* sign_free)
{
    LogEnter("c_ias_card::key_items_info(0x%.2x)\n", algorithm);
    return run("key_items_info", [=] {
        provide_key_map();
        const bool count_signature_keys = sign_total != nullptr && provide_sign_pin_state() != kSignPinNone;
        s_count all;
        s_count sign;
        int cursor = -1;
        while (const c_ias_key_info* key = m_keys.find_by_algorithm(cursor, algorithm)) {
            const bool is_free = find_key_map_item(*key, kKeyMapValid) == nullptr;
            all.add(is_free);
            if (count_signature_keys && key->is_signature_key())
                sign.add(is_free);
        }
        *total = all.total;
        *free = all.free;
        if (sign_total != nullptr) {
            *sign_total = sign.total;
            *sign_free = sign.free;
        }
    });
}

void c_ias_card::read_key_map()
{
    if (is_locked_since(m_key_map_copy))
        return;
    m_key_map_copy = {};
    if (m_keys.get_count() == 0)
        read_key_items();
    CBuffer content;
    read_root_file(m_applet, kLayoutKeyMap, m_keys.get_count() * kItemSize, content);
    m_key_map.clear();
    for (const uint8_t* item = content.GetData(); item < content.GetData() + content.GetLength(); item += kItemSize)
        m_key_map.push_back({item[0], item[1]});
    mark_read(m_key_map_copy);
}

void c_ias_card::provide_key_map()
{
    if (!m_key_map_copy.is_read)
        read_key_map();
}

bool c_ias_card::key_map_items_read()
{
    LogEnter("c_ias_card::key_map_items_read()\n");
    return run("key_map_items_read", [this] { read_key_map(); });
}

bool c_ias_card::key_map_item_find(uint8_t index, const c_ias_key_info** key, uint8_t* flags, bool refresh)
{
    LogEnter("c_ias_card::key_map_item_find(%d,%s)\n", index, TrueFalse(refresh));
    return run("key_map_item_find", [=] {
        if (refresh)
            read_key_map();
        provide_key_map();
        require_ias(index < m_key_map.size(), kErrorNotFound);
        const s_ias_key_map_item& item = m_key_map[index];
        if (key != nullptr)
            *key = item.flags & kKeyMapValid ? m_keys.find_by_key_reference(item.key_reference) : nullptr;
        if (flags != nullptr)
            *flags = item.flags;
    });
}

/// The first that names the key and has one of the flags.
const s_ias_key_map_item* c_ias_card::find_key_map_item(const c_ias_key_info& key, uint8_t flags) const
{
    uint8_t reference = 0;
    key.get_byte(kKeyReference, &reference);
    for (const s_ias_key_map_item& item : m_key_map)
        if ((item.flags & flags) != 0 && item.key_reference == reference)
            return &item;
    return nullptr;
}

bool c_ias_card::key_map_item_find(const c_ias_key_info* key, uint8_t* index, uint8_t* flags)
{
    LogEnter("c_ias_card::key_map_item_find(%p)\n", static_cast<const void*>(key));
    return run("key_map_item_find", [=] {
        *index = kNoContainer;
        *flags = 0;
        require_ias(key != nullptr, kErrorInvalidParameter);
        provide_key_map();
        const s_ias_key_map_item* item = find_key_map_item(*key, kAnyFlag);
        require_ias(item != nullptr, kErrorNotFound);
        *index = static_cast<uint8_t>(item - m_key_map.data());
        *flags = item->flags;
    });
}

bool c_ias_card::key_map_item_update(uint8_t index, const c_ias_key_info* key, uint8_t flags)
{
    LogEnter("c_ias_card::key_map_item_update(%d,%p,0x%.2x)\n", index, static_cast<const void*>(key), flags);
    return run("key_map_item_update", [=] {
        s_ias_key_map_item item{0, flags};
        require_ias(key != nullptr && key->get_byte(kKeyReference, &item.key_reference), kErrorInvalidParameter);
        provide_key_map();
        require_ias(index < m_key_map.size(), kErrorNotFound);
        select_sized_root_file(m_applet, kLayoutKeyMap);
        const uint8_t bytes[kItemSize] = {item.key_reference, item.flags};
        const bool written = m_applet.update_binary(index * kItemSize, sizeof bytes, bytes);
        if (!written)
            m_key_map_copy = {}; // the card may have it all the same
        require_ias(written, m_applet);
        m_key_map[index] = item;
    });
}

void c_ias_card::key_map_items_dump() const
{
    for (size_t index = 0; index < m_key_map.size(); ++index)
        LogPrint(LOG_INFO, "KeyMap[%zu] -> [ key:0x%.2x flags:0x%.2x ]\n", index, m_key_map[index].key_reference,
                 m_key_map[index].flags);
}
