/// The card wrapper on a card in software, which tells what it is sent.
#pragma once

#include "md/card_wrapper.h"
#include "tests/ias/connected_card.h"

#include <algorithm>

/// Each operation of the wrapper runs in a transaction of its own, unless the test holds one with lock().
struct WrappedCard
{
    static constexpr char kReader[] = "reader";

    /// `state` is what `watched->save()` of another one has returned.
    explicit WrappedCard(const IasProfile& profile = {}, const std::string& state = "",
                         PinPadMode pinPad = PinPadMode::None)
        : watched(std::make_shared<WatchedCard>(profile, state))
    {
        watched->forge = [this](const Bytes& command, Bytes& answer) {
            frames.push_back(ToHexText(command.data(), command.size()));
            if (forge)
                forge(command, answer);
        };
        channel.plug(kReader, pinPad);
        insert();
    }

    /// Puts the card into the reader, also again after it was pulled, and makes a new card object.
    void insert()
    {
        card.reset();
        channel.remove(kReader);
        channel.insert(kReader, watched);
        connection = channel.Connect(kReader, CHANNEL_SHARE_SHARED, CHANNEL_PROTOCOL_T0 | CHANNEL_PROTOCOL_T1);
        card = CMDWrapper::Initialize(&channel, connection.get(), true);
        m_wrapper.emplace(card.get());
        takeCommands();
    }

    /// Without PIN dialogs and settings.
    CMDWrapper& wrapper() { return *m_wrapper; }
    c_ias_applet& applet() { return *card->get_applet(); }
    [[nodiscard]] CChannelLocker lock() { return CChannelLocker(&channel, connection.get()); }

    /// The wrapper's last error after an operation: `errorOf(on.wrapper().MS3DesStatus())`.
    unsigned long errorOf(bool done) { return done ? 0 : wrapper().GetLastError(); }

    /// Under secure messaging; returns the error.
    unsigned long verify(unsigned long role = ROLE_USER, const std::string& pin = "1234")
    {
        return errorOf(wrapper().AuthenticateRolePin(role, bytesOf(pin).data(), pin.size(), nullptr, true));
    }

    /// The instruction bytes since the last call, "A4 B0". Also forgets the frames.
    std::string takeCommands()
    {
        frames.clear();
        return watched->takeCommands();
    }

    /// How many of the frames start with these bytes, which are given in hexadecimal.
    size_t countFrames(const std::string& start) const
    {
        return std::count_if(frames.begin(), frames.end(),
                             [&](const std::string& frame) { return frame.compare(0, start.size(), start) == 0; });
    }

    const std::shared_ptr<WatchedCard> watched;
    /// The commands as they reached the card, in hexadecimal.
    std::vector<std::string> frames;
    /// Somebody between card and host, who changes answers.
    std::function<void(const Bytes& command, Bytes& answer)> forge;

    SimulatedChannel channel;
    std::unique_ptr<CCardConnection> connection;
    CMDCardPtr card;

private:
    std::optional<CMDWrapper> m_wrapper;
};
