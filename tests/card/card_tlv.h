/// TLV elements as plain bytes, made and read by the system's own container.
#pragma once

#include "tests/card/bytes.h"

/// The tag is hex text ("7F49").
Bytes element(const char* tag, const Bytes& value);

/// By a path of tags ("7F4E/5F20"); empty when it is missing.
Bytes elementAt(const Bytes& elements, const char* path);
Bytes valueAt(const Bytes& elements, const char* path);
