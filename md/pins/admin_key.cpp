/// The administrator's triple-DES key: challenge and response, and what an authenticated administrator may do.
#include "common/log/log.h"
#include "md/card_wrapper.h"
#include "md/pins/pin_block.h"

namespace {

/// The check of an argument that has one length only.
auto Exactly(uint64_t expected, const void* data, uint64_t length)
{
    return [=] { require_ias(data != nullptr && length == expected, kScardInvalidParameter); };
}

void LogEntry(const char* name, const void* data, uint64_t length)
{
    LogEnter("CMDWrapper::%s(%p,0x%.8lx)\n", name, data, length);
}

} // namespace

bool CMDWrapper::MS3DesStatus()
{
    LogEnter("CMDWrapper::MS3DesStatus()\n");
    return Run(__func__, [this] {
        bool authenticated = false;
        require_ias(Applet().ms_3des3_authenticate_status(&authenticated), Applet());
        require_ias(authenticated, kScardCardNotAuthenticated);
    });
}

bool CMDWrapper::MS3DesChallengeGet(uint8_t* challenge, uint64_t length)
{
    LogEntry(__func__, challenge, length);
    return Run(__func__, Exactly(kAdminChallengeLength, challenge, length),
               [&] { require_ias(Applet().get_challenge(challenge, length), Applet()); });
}

bool CMDWrapper::MS3DesResponseAuthenticate(const uint8_t* response, uint64_t length)
{
    LogEntry(__func__, response, length);
    return Run(__func__, Exactly(kAdminChallengeLength, response, length), [&] {
        // A response is good only once, and the start of a new session would use up its challenge.
        bool accepted = false;
        SendEvenInPlain([&] { accepted = Applet().ms_3des3_authenticate(response, length); });
        require_ias(accepted, Applet());
    });
}

bool CMDWrapper::MS3DesKeyAuthenticate(const uint8_t* key, uint64_t length)
{
    LogEntry(__func__, key, length);
    return Run(__func__, Exactly(kAdminKeyLength, key, length), [&] {
        RestoreSecureChannel();
        require_ias(Applet().ms_3des3_authenticate_key(key, length), Applet());
    });
}

bool CMDWrapper::MS3DesKeyChange(const uint8_t* key, uint64_t length)
{
    LogEntry(__func__, key, length);
    return Run(__func__, Exactly(kAdminKeyLength, key, length), [&] {
        RestoreSecureChannel();
        if (!MS3DesStatus())
            require_ias(Applet().ms_3des3_authenticate_key(key, length), Applet());
        c_ias_applet_key_ms_3des3 object;
        require_ias(object.set_bytes(kMs3Des3Key, key, length), kErrorNotEnoughMemory);
        require_ias(Applet().put_data_update(object), Applet());
    });
}

bool CMDWrapper::MS3DesDeauthenticate()
{
    LogEnter("CMDWrapper::MS3DesDeauthenticate()\n");
    return Run(__func__, [this] { require_ias(Applet().ms_3des3_authenticate_reset(), Applet()); });
}

bool CMDWrapper::MS3DesUnblockRolePin(unsigned long role, const uint8_t* newPin, uint64_t newLength, uint8_t* triesLeft)
{
    LogEnter("CMDWrapper::MS3DesUnblockRolePin(0x%.8lx,%p,0x%.8lx)\n", role, static_cast<const void*>(newPin),
             newLength);
    const auto checkArguments = [&] { RequirePinArgument({newPin, newLength}, "pbNewPin", "cbNewPin"); };
    return RunOnPin(__func__, role, checkArguments, [&](const c_ias_applet_pin& pin) {
        const uint8_t reference = GetPinReference(role);
        const CMDPinFormat format(reference, pin);
        require_ias((GetUnblockingMethod(reference, pin) & kUnblockable) != 0, kScardUnexpected);
        format.RequireNewLength(newLength);

        const CSecureBytes block = format.MakeBlock({newPin, newLength});
        RequirePolicy(m_pinPolicy == nullptr || m_pinPolicy->CheckUnblockPin(nullptr, 0, block.data(), block.size()),
                      triesLeft);
        RestoreSecureChannel();
        RequirePinAccepted(Applet().pin_unblock_ms_ext_auth(reference, block.data(), block.size()), nullptr);
    });
}
