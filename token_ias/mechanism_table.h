/// The mechanisms that the IAS card takes part in.
#pragma once

#include "token/operations/mechanisms.h"

#include <vector>

class CP11Token;

/// The rows for CP11CardToken::initMechanisms. The sizes of new key pairs are the token's present ones.
std::vector<mechanism_row> GetIasMechanisms(const CP11Token& token);
