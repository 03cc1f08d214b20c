/// The IAS card: what is on it, and what has been learnt of it so far.
#pragma once

#include "common/card_records.h"
#include "ias/card/environments.h"
#include "ias/card/expected_files.h"
#include "ias/card/file_list_store.h"
#include "ias/card/key_info_list.h"
#include "ias/card/pin_list.h"

#include <functional>
#include <optional>

/// What the card object remembers for its callers.
enum e_ias_card_value : uint32_t
{
    kCardSerial = 0x80010004, // 8 bytes, from the CPLC
    kCardAppletId = 0x8001000A,
    kCardAppletSelected = 0x8001000B,
    kCardSignPinState = 0x800103EB,
    kCardSessionPins = 0x800103EC, // whether there are any
    kCardStaticItem1 = 0x800103ED,
    kCardSessionPinReference = 0x800103F0,
    kCardKeyDiversification = 0x800103F1, // 1: the static keys are not the same on every card
    kCardDefaultPins = 0x800103F2,        // whether it was delivered with such PINs
    kCardPinPolicy = 0x800103F3,
    kCardKeyOrigin = 0x800103F4, // whether new keys get a record of their origin
};

/// How a card guards its signature keys.
enum e_ias_sign_pin_state : uint8_t
{
    kSignPinNone = 1,       // by the user's PIN
    kSignPinWithoutPuk = 2, // by a PIN of their own
    kSignPinWithPuk = 3,
};

// Flags of PINs that still have the value that the card was delivered with.
constexpr uint64_t kPinDefaultUser = 1;
constexpr uint64_t kPinDefaultAdmin = 2;

constexpr size_t kIasPinBlock = 16;

/// The static keys that secure messaging begins with, unless the card has to be repaired.
constexpr uint8_t kIasUsualKeySet = 1;

/// Operations return true on success; otherwise get_last_error tells why. One thread at a time. Hold a transaction over
/// several of them: what was read in it is not read again, as nobody else can change it meanwhile.
class c_ias_card final
{
public:
    /// The applet's provider of secure messaging is not its own, and outlives it.
    c_ias_card(CChannel* channel, CCardConnection* connection);

    c_ias_card(const c_ias_card&) = delete;
    c_ias_card& operator=(const c_ias_card&) = delete;

    /// Never null.
    c_ias_applet* get_applet() { return &m_applet; }
    unsigned long get_last_error() const { return m_last_error; }

    // False when the value is absent, or can't be stored.
    bool get_value_byte(uint32_t id, uint8_t* value) const;
    /// Points into the card object, until the value changes.
    bool get_value_bytes(uint32_t id, const uint8_t** data, uint64_t* length) const;
    bool set_value_byte(uint32_t id, uint8_t value);
    bool set_value_bytes(uint32_t id, const void* data, uint64_t length);

    /// The id of a file that the card is expected to have.
    bool get_layout_file_id(uint32_t key, uint16_t* id) const;

    c_ias_file_info_list* get_file_info_list() { return &m_files; }
    const c_ias_key_info_list* get_key_info_list() const { return &m_keys; }
    c_ias_pin_list* get_pin_list() { return &m_pins; }

    // The list of files.

    /// Reads the list from the card; with `check` only when "cardcf" tells that it has changed.
    [[nodiscard]] bool file_list_read(bool check);
    /// Writes the list to the card, under secure messaging.
    [[nodiscard]] bool file_info_prepare();

    // Keys and containers.

    [[nodiscard]] bool key_items_read();
    /// How many keys of an algorithm the card has room for, and how many more.
    [[nodiscard]] bool key_items_info(uint8_t algorithm, uint32_t* total, uint32_t* free);
    /// Also of those the keys that the signature PIN guards.
    [[nodiscard]] bool key_items_info(uint8_t algorithm, uint32_t* total, uint32_t* free, uint32_t* sign_total,
                                      uint32_t* sign_free);
    /// The map of containers to keys. Asking "cardcf" whether it has changed would take as long.
    [[nodiscard]] bool key_map_items_read();
    /// Of a container: its key, null when it has none, and its flags. Either may be null. `refresh` reads the map
    /// first; else it is the one that was read last.
    [[nodiscard]] bool key_map_item_find(uint8_t index, const c_ias_key_info** key, uint8_t* flags, bool refresh);
    /// The first container of a key.
    [[nodiscard]] bool key_map_item_find(const c_ias_key_info* key, uint8_t* index, uint8_t* flags);
    [[nodiscard]] bool key_map_item_update(uint8_t index, const c_ias_key_info* key, uint8_t flags);
    void key_map_items_dump() const;

    // Security environments. Each is read from the card once.

    [[nodiscard]] bool env_read(uint8_t number, c_ias_applet_env& environment);
    /// The PIN that guards what is bound to the environment.
    static bool get_pin_reference(const c_ias_applet_env& environment, uint8_t* reference);
    /// The first one that names the PIN.
    [[nodiscard]] bool env_find_user_auth(uint8_t pin, c_ias_applet_env& environment);
    // Those that name these two and nothing else.
    [[nodiscard]] bool env_find_user_auth_pair(uint8_t first, uint8_t second, c_ias_applet_env& environment);
    [[nodiscard]] bool env_find_user_and_admin_auth(uint8_t pin, c_ias_applet_env& environment);

    // PINs.

    /// An e_ias_sign_pin_state.
    [[nodiscard]] bool sign_pin_state_read(uint8_t* state);
    /// To be called once on cards with default PINs, before pin_default_construct.
    [[nodiscard]] bool pin_default_cache_init();
    /// The value that PIN 1 or 2 was delivered with.
    [[nodiscard]] bool pin_default_construct(int pin, uint8_t (&block)[kIasPinBlock]);
    [[nodiscard]] bool pin_default_state_read(uint64_t* flags);
    [[nodiscard]] bool pin_default_state_write(uint64_t flags);

    /// Whether the card is a genuine one.
    [[nodiscard]] bool verify_card_signature();
    /// The contents of the static-data file, which that signature covers; empty until it has been verified.
    const CBuffer& get_static_data() const { return m_static_data; }

    /// Public keys, and files that need no PIN to be read, count as read until the end of the transaction, if no
    /// program has changed the card since they were read.
    void recall_public_data();

    /// Whether the applet was seen to be the selected one since others could last use the card.
    bool is_applet_checked() const { return is_locked_since(m_applet_check); }
    void mark_applet_checked() { mark_read(m_applet_check); }

private:
    /// The frame of an operation: its steps throw c_ias_exception.
    bool run(const char* name, const std::function<void()>& steps);

    /// What was read from the card, and in which transaction.
    struct s_copy
    {
        bool is_read = false;
        unsigned long epoch = 0;
    };
    bool is_locked_since(const s_copy& copy) const;
    void mark_read(s_copy& copy) const { copy = {true, m_applet.get_channel_connection()->GetEpoch()}; }

    void set_expected_files();
    std::optional<card_cache_record> read_cache_file();
    void read_key_items();
    void read_key_map();
    /// Reads the map when that hasn't been done yet.
    void provide_key_map();
    const s_ias_key_map_item* find_key_map_item(const c_ias_key_info& key, uint8_t flags) const;
    uint8_t provide_sign_pin_state();

    c_ias_applet m_applet;
    unsigned long m_last_error = 0;
    CAttributeStore m_values;
    CBuffer m_static_data;
    s_copy m_applet_check;

    c_ias_file_info_list m_files;
    c_ias_file_list_store m_file_store;
    s_copy m_files_copy;
    int m_files_counter = -1;                             // of "cardcf", when they were read
    std::optional<card_cache_record> m_recalled_counters; // at the last recall_public_data
    c_ias_key_info_list m_keys;
    std::vector<s_ias_key_map_item> m_key_map; // by the container's index
    s_copy m_key_map_copy;
    c_ias_environments m_environments;
    c_ias_pin_list m_pins;
};

/// For an operation of the card object that the caller can't go on without.
inline void require_ias(bool done, const c_ias_card& card) { require_ias(done, card.get_last_error()); }
