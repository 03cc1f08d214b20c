/// TLV elements as plain bytes, made and read by the system's own container.
#pragma once

#include "ias/records/applet_object.h"
#include "tests/card/bytes.h"

/// The tag is hex text ("7F49").
Bytes element(const char* tag, const Bytes& value);

/// By a path of tags ("7F4E/5F20"); empty when it is missing.
Bytes elementAt(const Bytes& elements, const char* path);
Bytes valueAt(const Bytes& elements, const char* path);

/// Every value that is set, or only those named.
Bytes encodeObject(const c_ias_applet_object& object, std::initializer_list<uint32_t> ids = {});
/// Empty when it isn't set.
Bytes valueOf(const c_ias_applet_object& object, uint32_t id);
