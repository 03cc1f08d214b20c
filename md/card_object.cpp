/// The card object from its creation to its release, and the selection of its applet.
#include "common/edition.h"
#include "common/log/log.h"
#include "common/tlv/tlv.h"
#include "deployment_keys.h"
#include "ias/transport/aes_provider.h"
#include "md/card_wrapper.h"
#include "md/refusal.h"

#include <algorithm>

namespace {

// The items of the static-data file, by their tags.
constexpr uint8_t kItemFirst = 1;
constexpr uint8_t kItemKeyDiversification = 3;
constexpr uint8_t kItemPinPolicy = 5;
constexpr uint8_t kItemDefaultPins = 7;

constexpr uint64_t kLongestAppletId = 16;

std::unique_ptr<c_ias_aes_provider> MakeProvider()
{
    std::unique_ptr<c_ias_aes_provider> provider(new (std::nothrow) c_ias_aes_provider);
    if (provider == nullptr)
        Refuse(kScardNoMemory, "Can't create SM provider instance.\n");
    for (int keySet = 1; keySet <= kIasKeySets; ++keySet) {
        provider->set_encryption_key(keySet, deployment::kCardEncryptionKey, sizeof deployment::kCardEncryptionKey);
        provider->set_mac_key(keySet, deployment::kCardMacKey, sizeof deployment::kCardMacKey);
    }
    return provider;
}

/// An item without bytes counts as missing.
void AdoptStaticData(c_ias_card& card)
{
    const CBuffer& content = card.get_static_data();
    const c_tlv items(content.GetData(), content.GetLength(), 1);
    const auto find = [&items](uint8_t tag) {
        uint64_t length = 0;
        const uint8_t* value = items.find_value(0, 0, tag, &length);
        return CByteRun{value, value != nullptr ? length : 0};
    };
    const auto keep = [&](uint8_t tag, e_ias_card_value id) {
        if (const CByteRun item = find(tag); item.size > 0)
            require_ias(card.set_value_bytes(id, item.data, item.size), kScardNoMemory);
    };

    keep(kItemFirst, kCardStaticItem1);
    keep(kItemKeyDiversification, kCardKeyDiversification);
    if (const CByteRun item = find(kItemDefaultPins); item.size > 0 && *static_cast<const uint8_t*>(item.data) != 0) {
        require_ias(card.set_value_byte(kCardDefaultPins, 1), kScardNoMemory);
        (void)card.pin_default_cache_init(); // without it they count as PINs without rules
    }
    keep(kItemPinPolicy, kCardPinPolicy);
}

void KeepSerial(c_ias_card& card)
{
    uint8_t serial[kCplcSerialLength];
    require_ias(card.get_applet()->get_card_serial(serial), *card.get_applet());
    require_ias(card.set_value_bytes(kCardSerial, serial, sizeof serial), kScardNoMemory);
}

/// What follows the selection of the applet.
void Prepare(c_ias_card& card, bool full)
{
    require_ias(card.set_value_bytes(kCardAppletId, kEditionCard.appletId, sizeof kEditionCard.appletId) &&
                    card.set_value_byte(kCardAppletSelected, 1),
                kScardNoMemory);
    const bool isGenuine = card.verify_card_signature() || // it may have been reset meanwhile
                           (!CMDWrapper::IsAppletSelected(card) && CMDWrapper::EnsureAppletSelected(&card) &&
                            card.verify_card_signature());
    require_ias(isGenuine, kScardNoSmartcard);
    card.set_value_byte(kCardSessionPins, 0);

    CMDNotify notify(&card);
    if (full) {
        AdoptStaticData(card);
        require_ias(notify.OnInitialize(), notify);
    }
    const unsigned long error = get_error_of([&card] { KeepSerial(card); });
    if (error != 0 && full)
        notify.OnInitializeAbort(error);
    require_ias(error == 0, error);
}

} // namespace

void CMDCardFinalizer::operator()(c_ias_card* card) const { CMDWrapper::Finalize(card); }

CMDCardPtr CMDWrapper::Initialize(CChannel* channel, CCardConnection* connection, bool full)
{
    LogEnter("CMDWrapper::Initialize(%p,%p,%s)\n", static_cast<void*>(channel), static_cast<void*>(connection),
             TrueFalse(full));
    CMDCardPtr result;
    const unsigned long error = get_error_of([&] {
        // After a failure the card object goes first: its applet points to the provider.
        std::unique_ptr<c_ias_aes_provider> provider = MakeProvider();
        std::unique_ptr<c_ias_card> card(new (std::nothrow) c_ias_card(channel, connection));
        require_ias(card != nullptr, kScardNoMemory);
        c_ias_applet& applet = *card->get_applet();
        applet.set_sm_provider(provider.get());

        const CChannelLocker locker(channel, connection);
        require_ias(locker.IsHeld(), kScardCommError);
        require_ias(SelectApplet(applet), applet);
        card->mark_applet_checked();
        Prepare(*card, full);

        applet.set_sm_provider(provider.release()); // Finalize takes it back
        result.reset(card.release());
    });
    if (error != 0)
        LogPrint(LOG_ERROR, "CMDWrapper::Initialize (0x%.8lx).\n", error);
    LogLeave("CMDWrapper::Initialize( %p )\n", static_cast<void*>(result.get()));
    return result;
}

void CMDWrapper::Finalize(c_ias_card* card)
{
    LogEnter("CMDWrapper::Finalize(%p)\n", static_cast<void*>(card));
    if (const std::unique_ptr<c_ias_card> owned{card}) {
        CMDNotify(owned.get()).OnFinalize();
        const std::unique_ptr<c_ias_sm_provider> provider(owned->get_applet()->get_sm_provider());
        owned->get_applet()->set_sm_provider(nullptr);
    }
    LogLeave("CMDWrapper::Finalize( )\n");
}

bool CMDWrapper::SelectApplet(c_ias_applet& applet)
{
    return applet.select_file_name(kEditionCard.appletId, sizeof kEditionCard.appletId);
}

bool CMDWrapper::IsAppletSelected(c_ias_card& card)
{
    uint16_t resets = 0;
    uint16_t selects = 0;
    uint8_t id[kLongestAppletId];
    uint64_t length = 0;
    return card.get_applet()->get_reset_select_info(&resets, &selects, id, sizeof id, &length) &&
           std::equal(id, id + length, std::begin(kEditionCard.appletId), std::end(kEditionCard.appletId));
}

bool CMDWrapper::EnsureAppletSelected(c_ias_card* card)
{
    if (card == nullptr)
        return false;
    if (IsAppletSelected(*card))
        return true;
    c_ias_applet& applet = *card->get_applet();
    applet.forget_pin_states();
    if (!SelectApplet(applet)) {
        LogPrint(LOG_ERROR, "Applet selection failed [ 0x%.8lx ]\n", applet.get_last_error());
        return false;
    }
    LogPrint(LOG_WARNING, "Applet reselected\n");
    return true;
}

void CMDWrapper::ReloadCardInfo()
{
    get_error_of([this] {
        OnCard([this] {
            (void)m_card->key_items_read();
            m_card->key_map_items_dump();
            (void)m_card->file_list_read(!BypassesCacheFile());
            m_card->get_file_info_list()->dump();
        });
    });
}
