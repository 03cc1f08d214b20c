#include "tests/card/card_command.h"

std::optional<CardCommand> CardCommand::parse(const Bytes& frame)
{
    if (frame.size() < 4)
        return std::nullopt;
    CardCommand command{frame[0], frame[1], frame[2], frame[3], {}, {}};
    if (frame.size() == 4)
        return command;

    const auto toCount = [](uint8_t byte) { return byte == 0 ? size_t{256} : size_t{byte}; };
    if (frame.size() == 5) {
        command.le = toCount(frame[4]);
        return command;
    }
    const size_t length = frame[4];
    if (length == 0 || (frame.size() != 5 + length && frame.size() != 6 + length))
        return std::nullopt;
    command.data = slice(frame, 5, length);
    if (frame.size() == 6 + length)
        command.le = toCount(frame.back());
    return command;
}
