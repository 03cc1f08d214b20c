/// Collects the evidence that a key pair was generated inside the card.
#include "common/edition.h"
#include "common/log/log.h"
#include "deployment_keys.h"
#include "ias/card/auth_asym.h"
#include "ias/card/root_files.h"
#include "md/card_wrapper.h"
#include "md/key_records.h"

namespace {

constexpr CByteRun kTerminalCredential[] = {
    {deployment::kTerminalCertificate, sizeof deployment::kTerminalCertificate},
    {deployment::kTerminalKey, sizeof deployment::kTerminalKey},
};

/// What the card does not tell is left out.
void RecordIdentity(c_ias_applet& applet, c_ias_key_gen_logger& logger, int version)
{
    CBuffer cardId;
    if (get_error_of([&] { read_root_file(applet, kLayoutCardId, cardId); }) == 0)
        logger.set_card_id(cardId.GetData(), cardId.GetLength());
    logger.set_applet_id(kEditionCard.appletId, sizeof kEditionCard.appletId);

    c_ias_data_cplc cplc;
    if (!applet.get_data(cplc))
        return;
    const uint8_t* item = nullptr;
    uint64_t length = 0;
    if (cplc.get_item(kCplcSerial, &item, &length))
        logger.set_card_serial(item, length);
    if (version > 1 && cplc.get_item(kCplcAll, &item, &length))
        logger.set_cplc(item, length);
}

std::vector<uint8_t> Export(const c_ias_key_gen_logger& logger)
{
    uint64_t size = 0;
    require_ias(logger.export_record(nullptr, &size), kScardNoMemory);
    std::vector<uint8_t> record(size);
    require_ias(logger.export_record(record.data(), &size), kScardNoMemory);
    record.resize(size);
    return record;
}

void StopRecording(c_ias_card* card)
{
    if (card != nullptr)
        card->get_applet()->set_apdu_logger(nullptr);
}

} // namespace

bool CMDWrapper::KOV_Initialize(std::unique_ptr<CMDKovSession>* session, unsigned long version)
{
    LogEnter("CMDWrapper::KOV_Initialize(%p,0x%.8lx)\n", static_cast<void*>(session), version);
    const int recordVersion = version == 1 ? 1 : 2;
    LogPrint(LOG_INFO, "KOV version : v%d.\n", recordVersion);
    if (session != nullptr)
        session->reset();
    return Run("KOV_Initialize", [&] {
        require_ias(session != nullptr, kScardInvalidParameter);
        auto opened = std::make_unique<CMDKovSession>(Applet());
        get_error_of([&] { opened->fileSize = select_root_file(Applet(), kLayoutKeyOrigin); });
        RecordIdentity(Applet(), opened->logger, recordVersion);

        c_ias_auth_asym authentication;
        authentication.set_card(m_card);
        authentication.set_logger(&opened->logger);
        authentication.set_credential(kTerminalCredential, std::size(kTerminalCredential));
        require_ias(authentication.authenticate(), kNteFail);
        *session = std::move(opened);
    });
}

bool CMDWrapper::KOV_Finalize(CMDKovSession* session, MD_KOV_DATA* record)
{
    LogEnter("CMDWrapper::KOV_Finalize(%p,%p)\n", static_cast<void*>(session), static_cast<void*>(record));
    const bool done = Attempt("KOV_Finalize", [&] {
        if (session == nullptr)
            return;
        OnCard([&] {
            uint16_t id = 0;
            require_ias(m_card->get_layout_file_id(kLayoutKeyOrigin, &id) && Applet().select_file(id), kScardNoMemory);
            CBuffer origin; // the logger takes it from the card's answers
            require_ias(Applet().read_binary(0, session->fileSize, origin), Applet());
        });
        if (record != nullptr)
            record->output = Export(session->logger);
    });
    StopRecording(m_card);
    return Leave("KOV_Finalize", done);
}

void CMDWrapper::KOV_Release(std::unique_ptr<CMDKovSession> session)
{
    LogEnter("CMDWrapper::KOV_Release(%p)\n", static_cast<void*>(session.get()));
    StopRecording(m_card);
    session.reset();
    LogLeave("CMDWrapper::KOV_Release( )\n");
}

void CMDWrapper::SetKovEnabled(bool enabled)
{
    if (m_card != nullptr)
        m_card->set_value_byte(kCardKeyOrigin, enabled);
}

bool CMDWrapper::IsKovEnabled() const
{
    uint8_t enabled = 0;
    return m_card != nullptr && m_card->get_value_byte(kCardKeyOrigin, &enabled) && enabled != 0;
}
