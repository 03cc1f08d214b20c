/// Where the slot manager's way to the readers comes from.
#pragma once

#include <memory>

class CChannel;

/// Stands alone in its source file: tests link another one in its place.
std::unique_ptr<CChannel> CreateReaderChannel();
