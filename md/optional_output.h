/// Outputs of the card wrapper's operations that a caller may leave out.
#pragma once

/// Stores the value unless `output` is null.
template <typename Output, typename Value>
void Tell(Output* output, Value value)
{
    if (output != nullptr)
        *output = static_cast<Output>(value);
}
