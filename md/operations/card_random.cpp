/// Random bytes from the card's generator.
#include "common/log/log.h"
#include "md/card_wrapper.h"

#include <algorithm>

namespace {

constexpr uint64_t kBytesPerCommand = 8;

} // namespace

bool CMDWrapper::GenerateRandom(void* buffer, uint64_t length)
{
    LogEnter("CMDWrapper::GenerateRandom(%p,0x%.8lx)\n", buffer, length);
    return RunWithoutCard(__func__, [&] {
        require_ias(m_card != nullptr && buffer != nullptr, kScardInvalidParameter);
        if (length == 0)
            return;
        OnCard([&] {
            uint8_t random[kBytesPerCommand];
            const CScopedWipe wipe(random);
            for (uint64_t filled = 0; filled < length; filled += sizeof random) {
                require_ias(Applet().gen_random(random), Applet());
                memcpy(static_cast<uint8_t*>(buffer) + filled, random, std::min(sizeof random, length - filled));
            }
        });
    });
}
