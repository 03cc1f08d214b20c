/// What the tests of RSA and EC keys share.
#pragma once

#include "crypto/keys/key_asymetric.h"

#include <string>
#include <vector>

using Bytes = std::vector<uint8_t>;

inline const std::string kMessage = "a message of some length that is to be signed";

inline Bytes GetOutput(const CKeyAsymetric& key)
{
    Bytes output(key.GetOutput(nullptr));
    key.GetOutput(output.data());
    return output;
}
