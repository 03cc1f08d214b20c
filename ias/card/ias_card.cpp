/*
 * Keeps what is known of one card: its file list, its values, its environments and its signed
 * static data. Operations that talk to the card pass their steps to run(), which turns an
 * exception into m_last_error and a result of false. The file list is read again only when neither
 * the connection's epoch nor the card's counter shows it to be current. file_info_prepare() writes
 * it back under secure messaging.
 */
#include "ias/card/ias_card.h"

#include "common/log/log.h"
#include "ias/card/root_files.h"
#include "ias/records/cv_certificate.h"

#include <cstring>

namespace {

/// Secure messaging for the length of a scope. Where it was off, it is off again afterwards.
class c_secure_messaging
{
public:
    explicit c_secure_messaging(c_ias_card& card) : m_card(card), m_applet(*card.get_applet())
    {
        c_ias_sm_provider* provider = m_applet.get_sm_provider();
        m_was_off = provider == nullptr || provider->get_flags() == kSmOff;
        // Noted before mutual_authenticate() starts a new session, so that the destructor can
        // bring the mark back.
        m_was_lost = m_applet.is_session_lost();
        bool runs = false;
        // A session that runs already is used as it is.
        if (m_applet.secure_messaging_status(&runs) && runs)
            return;
        require_ias(m_applet.mutual_authenticate(kIasUsualKeySet), m_applet);
        m_applet.get_sm_provider()->set_flags(kSmOn);
    }

    ~c_secure_messaging()
    {
        // Messaging that was on before the scope belongs to the caller and stays on.
        if (!m_was_off)
            return;
        if (m_was_lost)
            m_applet.get_sm_provider()->set_lost();
        else
            m_applet.get_sm_provider()->switch_off();
        const uint8_t* id = nullptr;
        uint64_t length = 0;
        // The applet is selected anew where its id is known. The result is dropped, as a
        // destructor has no way to report it.
        if (m_card.get_value_bytes(kCardAppletId, &id, &length))
            (void)m_applet.select_file_name(id, length);
    }

    c_secure_messaging(const c_secure_messaging&) = delete;
    c_secure_messaging& operator=(const c_secure_messaging&) = delete;

private:
    c_ias_card& m_card;
    c_ias_applet& m_applet;
    bool m_was_off;
    bool m_was_lost;
};

} // namespace

// The file store and the environments work on this m_applet by reference, so they share its
// connection and session.
c_ias_card::c_ias_card(CChannel* channel, CCardConnection* connection)
    : m_applet(channel, connection), m_file_store(m_applet), m_environments(m_applet)
{
    set_expected_files();
}

bool c_ias_card::run(const char* name, const std::function<void()>& steps)
{
    // Each run replaces the last error, and success sets it to 0.
    m_last_error = get_error_of(steps);
    LogLeave("c_ias_card::%s( 0x%.8lx )\n", name, m_last_error);
    return m_last_error == 0;
}

bool c_ias_card::get_value_byte(uint32_t id, uint8_t* value) const
{
    const uint8_t* data = nullptr;
    uint64_t length = 0;
    // An empty value has no first byte and counts as missing here, while get_value_bytes() reports
    // it as found.
    if (!get_value_bytes(id, &data, &length) || length == 0)
        return false;
    *value = *data;
    return true;
}

bool c_ias_card::get_value_bytes(uint32_t id, const uint8_t** data, uint64_t* length) const
{
    bool found = false;
    *data = m_values.GetBinary(id, length, &found);
    return found;
}

bool c_ias_card::set_value_byte(uint32_t id, uint8_t value) { return m_values.SetByte(id, value); }

bool c_ias_card::set_value_bytes(uint32_t id, const void* data, uint64_t length)
{
    return m_values.SetBinary(id, data, length);
}

bool c_ias_card::get_layout_file_id(uint32_t key, uint16_t* id) const
{
    // This asks for the files as delivered, not m_files, so a file id changed in the list doesn't
    // show.
    const s_ias_expected_file* file = find_expected_file(key);
    if (file == nullptr)
        return false;
    *id = file->get_id();
    return true;
}

/// What counts until the card's own list is read, or when it has none.
void c_ias_card::set_expected_files()
{
    // Emptied first, because add() would keep older entries with the same ids.
    m_files = {};
    for (const s_ias_expected_file& file : expected_file_table)
        m_files.add({file.directory_id, file.file_id, file.name});
    if (kEditionFile != nullptr)
        m_files.add({kEditionFile->directory_id, kEditionFile->file_id, kEditionFile->name});
}

/// Nobody else can have changed the card since then.
bool c_ias_card::is_locked_since(const s_copy& copy) const
{
    // An epoch of 0 proves nothing, so such a copy has to pass the check of the counter.
    return copy.is_read && copy.epoch != 0 && copy.epoch == m_applet.get_channel_connection()->GetEpoch();
}

/// Whoever changes the card raises a counter there. Nothing when the card doesn't tell.
std::optional<card_cache_record> c_ias_card::read_cache_file()
{
    const c_ias_file_place file(get_expected_file_id(kLayoutMasterFile), get_expected_file_id(kLayoutCardCf));
    card_cache_record record;
    CBuffer content;
    // Content that the applet knows already spares a read. Too short a one is read again, since
    // the copy below takes a whole record.
    if (!m_applet.find_file(file, content) || content.GetLength() < sizeof record) {
        // A failure becomes an empty result instead of an error: the callers then take their
        // copies for out of date.
        if (get_error_of([&] { read_root_file(m_applet, kLayoutCardCf, sizeof record, content); }) != 0)
            return std::nullopt;
        m_applet.learn_file(file, content);
    }
    memcpy(&record, content.GetData(), sizeof record);
    return record;
}

bool c_ias_card::file_list_read(bool check)
{
    LogEnter("c_ias_card::file_list_read(%s)\n", TrueFalse(check));
    return run("file_list_read", [&] {
        bool is_current = is_locked_since(m_files_copy);
        if (!is_current) {
            // Without the check the counter stays at -1, and the list is read again unless the
            // epoch vouches for it.
            const std::optional<card_cache_record> counters = check ? read_cache_file() : std::nullopt;
            const int counter = counters ? counters->filesFreshness : -1;
            // With 7 remembered, 7 means current and 8 means a new read. A counter of -1 never
            // matches, not even another -1.
            is_current = m_files_copy.is_read && counter >= 0 && counter == m_files_counter;
            // The counter was fetched before the list. A change between the two is noticed at the
            // next check, at the price of one more read.
            m_files_counter = counter;
        }
        if (check && m_files_copy.is_read)
            LogPrint(LOG_INFO, "is_file_list_read -> %s\n", is_current ? "current" : "update");
        if (!is_current) {
            // Dropped before the read, so that a failure leaves no half-read list marked as
            // current.
            m_files_copy = {};
            const unsigned long epoch = m_applet.get_channel_connection()->GetEpoch();
            if (!m_file_store.read(m_files))
                set_expected_files();
            if (m_applet.get_channel_connection()->GetEpoch() != epoch)
                throw c_ias_exception(kScardCommError); // after a reset another applet has denied the list
        }
        mark_read(m_files_copy);
    });
}

bool c_ias_card::file_info_prepare()
{
    LogEnter("c_ias_card::file_info_prepare()\n");
    const bool done = run("file_info_prepare", [this] {
        uint8_t environment = 0;
        // Looked up before secure messaging starts; without an environment for the administrator
        // this throws and nothing is written.
        m_environments.find(kIasAdministrator).get_byte(kObjectReference, &environment);
        // Lives until the end of these steps, so it covers the whole write.
        const c_secure_messaging secure_messaging(*this);
        m_file_store.write(m_files, c_ias_scb::encode(kScbExternalAuthentication, environment));
        mark_read(m_files_copy);
    });
    if (!done)
        m_files_copy = {}; // it holds what the card doesn't
    return done;
}

void c_ias_card::recall_public_data()
{
    const std::optional<card_cache_record> counters = read_cache_file();
    // One differing counter is enough to forget everything. So is a missing record, now or at the
    // last call, which makes the first call forget too.
    if (counters && m_recalled_counters && memcmp(&*counters, &*m_recalled_counters, sizeof *counters) == 0)
        m_applet.recall_earlier();
    else
        m_applet.forget_earlier();
    // Stored even when empty, so that a later call doesn't compare with counters from before the
    // gap.
    m_recalled_counters = counters;
}

bool c_ias_card::verify_card_signature()
{
    LogEnter("c_ias_card::verify_card_signature()\n");
    return run("verify_card_signature", [this] {
        uint8_t serial[kCplcSerialLength];
        require_ias(m_applet.get_card_serial(serial), m_applet);
        CBuffer signature;
        read_root_file(m_applet, kLayoutCardSignature, kRootSignatureLength, signature);
        CBuffer static_data;
        read_root_file(m_applet, kLayoutStaticData, static_data);

        // The serial in front ties the signature to this card: data and signature copied from
        // another card don't pass. The order must be the one that was signed.
        CBuffer content(serial, sizeof serial, true);
        content.Append(static_data.GetData(), static_data.GetLength());
        require_ias(
            is_signed_by_root({content.GetData(), content.GetLength()}, {signature.GetData(), signature.GetLength()}),
            kNteBadSignature);
        // Set only once the signature holds. A failed run leaves the earlier data in place.
        m_static_data = static_data;
    });
}
