#include "ias/card/key_gen_logger.h"

#include "ias/records/card_data.h"

#include <cstdio>
#include <fcntl.h>
#include <sys/stat.h>

namespace {

constexpr uint32_t kWithoutCplc = 1; // versions of the record
constexpr uint32_t kWithCplc = 2;

constexpr mode_t kOwnerOnly = 0600;

bool add_octets(asn_node* parent, const char* identifier, const CBuffer& bytes)
{
    return asn_add_value(parent, identifier, bytes.GetData(), bytes.GetLength(), asn_encode_octets) != nullptr;
}

bool add_optional(asn_node* parent, const char* identifier, const CBuffer& bytes)
{
    return bytes.GetLength() == 0 || add_octets(parent, identifier, bytes);
}

} // namespace

bool c_ias_key_gen_logger::set_applet_id(const void* data, uint64_t length)
{
    return length > 0 && m_applet_id.Set(data, length, true);
}

bool c_ias_key_gen_logger::set_card_serial(const void* data, uint64_t length)
{
    return length > 0 && m_card_serial.Set(data, length, true);
}

bool c_ias_key_gen_logger::set_card_id(const void* data, uint64_t length)
{
    return length > 0 && m_card_id.Set(data, length, true);
}

bool c_ias_key_gen_logger::set_cplc(const void* data, uint64_t length)
{
    return data != nullptr && c_ias_data_cplc().decode(data, length) && m_cplc.Set(data, length, true);
}

void c_ias_key_gen_logger::record(const CBuffer& command, const CBuffer& answer)
{
    if (m_enabled)
        m_exchanges.push_back({command, answer});
}

asn_node_ptr c_ias_key_gen_logger::build() const
{
    asn_node_ptr all(asn_node_new_hex("30"));
    const uint32_t version = m_cplc.GetLength() > 0 ? kWithCplc : kWithoutCplc;
    bool built = asn_add_value(all.get(), "02", &version, sizeof version) != nullptr &&
                 add_octets(all.get(), "80", m_applet_id) && add_optional(all.get(), "81", m_card_serial) &&
                 add_optional(all.get(), "82", m_card_id) && add_optional(all.get(), "83", m_cplc);
    asn_node* exchanges = asn_add(all.get(), "30");
    for (const s_exchange& exchange : m_exchanges) {
        asn_node* pair = asn_add(exchanges, "30");
        built = built && add_octets(pair, "04", exchange.command) && add_octets(pair, "04", exchange.answer);
    }
    return built && exchanges != nullptr ? std::move(all) : nullptr;
}

bool c_ias_key_gen_logger::export_record(void* buffer, uint64_t* size) const
{
    const asn_node_ptr record = build();
    return record != nullptr && asn_write_sized(record.get(), static_cast<uint8_t*>(buffer), size) == 0;
}

bool c_ias_key_gen_logger::save(const char* path) const
{
    uint64_t size = 0;
    const asn_node_ptr tree = build();
    const std::unique_ptr<uint8_t[]> record = tree != nullptr ? asn_make_der(tree.get(), &size) : nullptr;
    const int descriptor = record != nullptr ? open(path, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, kOwnerOnly) : -1;
    FILE* file = descriptor >= 0 ? fdopen(descriptor, "wb") : nullptr;
    if (file == nullptr)
        return false;
    // A file that was there keeps its mode until now.
    const bool written = fchmod(descriptor, kOwnerOnly) == 0 && fwrite(record.get(), 1, size, file) == size;
    return fclose(file) == 0 && written;
}
