/// The token classes that a module tries on a new card. The assembly of each module fills the table.
#pragma once

#include <memory>

class CP11Slot;
class CP11Token;

using token_maker = std::unique_ptr<CP11Token> (*)(CP11Slot* slot);

/// In the order in which they are tried; null ends it. A card that had to be awaited is handed to the first one that
/// connects. A second one would have to await it again.
extern const token_maker kTokenMakers[];
